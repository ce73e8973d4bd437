interface PanelAction {
  onPress?: () => void;
  /** So that the panel's own tile looks pressed along with the fog or the paper. */
  onPressIn?: () => void;
  onPressOut?: () => void;
}

/** What an open panel lends to the fog (its way back) or to the paper (its print action). */
export type PanelActionBinding = PanelAction | (() => void);

/** `panel` is whoever lends it. Null takes it back. */
export type BindPanelAction = (binding: PanelActionBinding | null, panel?: unknown) => void;

/** A panel that closes after the next one has opened leaves the newer binding alone. */
export class LentAction {
  private action: PanelAction | null = null;
  private owner: unknown;

  readonly bind: BindPanelAction = (binding, panel) => {
    if (binding === null && panel !== undefined && panel !== this.owner) return;
    this.action = typeof binding === "function" ? { onPress: binding } : binding;
    this.owner = panel;
  };

  get isBound(): boolean {
    return this.action !== null;
  }

  readonly press = (): void => this.action?.onPress?.();
  readonly pressIn = (): void => this.action?.onPressIn?.();
  readonly pressOut = (): void => this.action?.onPressOut?.();
}
