import { type DependencyList, useEffect, useState } from "react";
import { type ReceiptRenderResult, toReceiptRenderError } from "./receipt-render";

export interface Rendering {
  isLoading: boolean;
  image: ReceiptRenderResult | null;
  /** What keeps the picture's fiscal QR code from being drawn; empty: nothing. */
  qrWarning: string;
  error: Error | null;
}

/** The panel beside the picture is painted first: it tells the change to give. */
const START_DELAY_MS = 20;

const LOADING: Rendering = { isLoading: true, image: null, qrWarning: "", error: null };

/** Renders anew whenever one of the causes changes. An answer that comes late is dropped. */
export function useRendering(render: () => Promise<ReceiptRenderResult | null>, causes: DependencyList): Rendering {
  const [rendering, setRendering] = useState(LOADING);
  useEffect(() => {
    let isLatest = true;
    const show = (result: Partial<Rendering>) => {
      if (isLatest) setRendering({ ...LOADING, isLoading: false, ...result });
    };
    setRendering(LOADING);
    const start = () =>
      render().then(
        (image) => show({ image, qrWarning: image?.tseQrStatus === "ok" ? "" : (image?.tseQrStatus ?? "") }),
        (failure) => {
          console.error("Rendering failed:", failure);
          show({ error: toReceiptRenderError(failure) });
        },
      );
    const timer = setTimeout(start, START_DELAY_MS);
    return () => {
      clearTimeout(timer);
      isLatest = false;
    };
    // biome-ignore lint/correctness/useExhaustiveDependencies: the caller knows what shows in the picture
  }, causes);
  return rendering;
}
