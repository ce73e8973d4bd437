/**
 * Sets the colour of the navigation bar, given as text.
 */
export interface SystemBarColorModule {
  setNavigationBarColor(color: string): void;
}
