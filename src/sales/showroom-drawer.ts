/** The showroom's cash drawer is not part of this till; the places that would drive it keep their hooks. */

export function startShowroomDrawerService(): () => void {
  return () => {};
}

export async function syncShowroomDrawerCash(): Promise<false> {
  return false;
}
