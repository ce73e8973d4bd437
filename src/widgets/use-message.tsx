import { useCallback, useState } from "react";
import { AppSnackbar } from "./app-snackbar";

/** A form's short message: the function that shows one, and the element to draw. */
export function useMessage() {
  const [{ message, count }, setState] = useState({ message: "", count: 0 });
  // Stable, since another function would start the snackbar's time anew at each render.
  const show = useCallback((text: string) => setState((last) => ({ message: text, count: last.count + 1 })), []);
  const dismiss = useCallback(() => show(""), [show]);
  const snackbar = (
    // The same message again gets its full time again.
    <AppSnackbar key={count} visible={message !== ""} onDismiss={dismiss}>
      {message}
    </AppSnackbar>
  );
  return [show, snackbar] as const;
}
