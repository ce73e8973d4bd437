import { useCallback, useState } from "react";
import { AppSnackbar } from "./app-snackbar";

/** A form's short message: the function that shows one, and the element to draw. */
export function useMessage() {
  const [message, setMessage] = useState("");
  // Stable, since another function would start the snackbar's time anew at each render.
  const dismiss = useCallback(() => setMessage(""), []);
  const snackbar = (
    <AppSnackbar visible={message !== ""} onDismiss={dismiss}>
      {message}
    </AppSnackbar>
  );
  return [setMessage, snackbar] as const;
}
