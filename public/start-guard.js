// Runs before the app's own files: when one of them can't be loaded, nothing else is there to say so.
addEventListener(
  "error",
  ({ target }) => {
    if (!(target instanceof HTMLScriptElement)) return;
    const text = document.querySelector("#root p");
    if (text) text.textContent = "Kolvani konnte nicht geladen werden. Bitte die Seite neu laden.";
  },
  true,
);
