/** False: the customer display is not set up. */
export function startCustomerDisplayService(): boolean {
  return false;
}
