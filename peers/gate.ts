/** Keeps whoever passes waiting while it is shut. */
export function createGate() {
  let opened: Promise<void> | undefined;
  return {
    pass: () => opened,
    /** The answer opens it again. */
    shut(): () => void {
      let open = () => {};
      const opening = new Promise<void>((resolve) => {
        open = resolve;
      });
      opened = opening;
      return () => {
        if (opened === opening) opened = undefined;
        open();
      };
    },
  };
}
