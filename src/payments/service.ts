/** False: card payments are not set up. */
export function startSumUpService(): boolean {
  return false;
}
