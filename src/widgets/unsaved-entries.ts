import { useEffect } from "react";

const unsaved = new Set<object>();

/** Marks an entry that would be lost if its form were left now. */
export function useUnsavedEntry(isUnsaved: boolean): void {
  useEffect(() => {
    if (!isUnsaved) return;
    const entry = {};
    unsaved.add(entry);
    return () => {
      unsaved.delete(entry);
    };
  }, [isUnsaved]);
}

export const hasUnsavedEntries = (): boolean => unsaved.size > 0;
