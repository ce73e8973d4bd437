import {
  type ReactNode,
  useEffect,
  useEffectEvent,
  useInsertionEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { addBackHandler } from "../platform/back-button";

const openLayers: HTMLElement[] = [];

export interface OverlayLayerProps {
  /** The back button and Escape, which never reach what lies beneath. */
  onBack: () => void;
  /** Also over dialogs that open later, and over short messages. */
  coversAll?: boolean;
  children: ReactNode;
}

/** A layer reaches over all lower ones, whatever opened last. */
const LEVELS = { dialog: "1000", messages: "1001", coversAll: "1002" };

/**
 * Lies over the whole page while mounted. Everything beneath is inert: neither keyboard, finger nor screen reader
 * reaches it. The focus moves in and, in the end, back to where it was.
 */
export function OverlayLayer({ onBack, coversAll = false, children }: OverlayLayerProps) {
  const [host] = useState(() => createHost(coversAll ? LEVELS.coversAll : LEVELS.dialog));
  const focusedBefore = useRef<Element | null>(null);
  const goBack = useEffectEvent(onBack);

  // Ahead of the layout effects, so that a field with autoFocus finds itself in the document.
  useInsertionEffect(() => {
    focusedBefore.current = document.activeElement;
    document.body.append(host);
    host.addEventListener("keydown", keepTabInside);
    return () => host.remove();
  }, [host]);

  useLayoutEffect(() => {
    openLayers.push(host);
    updateInertElements();
    if (!host.contains(document.activeElement)) {
      host.querySelector<HTMLElement>("[role=dialog]")?.focus({ preventScroll: true });
    }
    return () => {
      openLayers.splice(openLayers.indexOf(host), 1);
      updateInertElements();
      const hasLostFocus = !document.activeElement || document.activeElement === document.body;
      if (hasLostFocus || host.contains(document.activeElement)) {
        (focusedBefore.current as HTMLElement | null)?.focus({ preventScroll: true });
      }
    };
  }, [host]);

  useEffect(
    () =>
      addBackHandler(() => {
        if (host.inert) return false;
        goBack();
        return true;
      }),
    [host],
  );

  return createPortal(children, host);
}

/** From the last control to the first and back, without a detour through the browser's own bars. */
function keepTabInside(event: KeyboardEvent): void {
  if (event.key !== "Tab" || event.defaultPrevented) return;
  const host = event.currentTarget as HTMLElement;
  const controls = [...host.querySelectorAll<HTMLElement>("a, button, input, select, textarea, [tabindex]")].filter(
    (control) => control.tabIndex >= 0 && !control.matches(":disabled") && control.checkVisibility(),
  );
  const [leaving, entering] = event.shiftKey ? [controls[0], controls.at(-1)] : [controls.at(-1), controls[0]];
  const isAtEdge = document.activeElement === leaving || !controls.includes(document.activeElement as HTMLElement);
  if (!entering || !isAtEdge) return;
  event.preventDefault();
  entering.focus();
}

function createHost(zIndex: string): HTMLElement {
  const host = document.createElement("div");
  Object.assign(host.style, { position: "fixed", inset: "0", display: "flex", zIndex });
  return host;
}

function updateInertElements(): void {
  const top = openLayers.toSorted((a, b) => levelOf(a) - levelOf(b)).at(-1);
  for (const element of document.body.children as HTMLCollectionOf<HTMLElement>) {
    element.inert = top !== undefined && element !== top && levelOf(element) <= levelOf(top);
  }
}

const levelOf = (element: HTMLElement): number => Number(element.style.zIndex);

const MESSAGE_MARGIN_PX = 12;
let messageHost: HTMLElement | undefined;
let findBusyControls: (() => Element | null) | undefined;

/** Messages rise above these: a press there must reach them. The answer ends it. */
export function keepMessagesOff(find: () => Element | null): () => void {
  findBusyControls = find;
  return () => {
    if (findBusyControls === find) findBusyControls = undefined;
  };
}

function placeMessages(host: HTMLElement): void {
  host.style.paddingBottom = `${MESSAGE_MARGIN_PX}px`;
  const element = findBusyControls?.();
  // Under another screen they keep their place, unseen.
  if (!element?.checkVisibility({ visibilityProperty: true })) return;
  const controls = element.getBoundingClientRect();
  const top = Math.min(...Array.from(host.children, (message) => message.getBoundingClientRect().top));
  if (controls.bottom > top) host.style.paddingBottom = `${innerHeight - controls.top + MESSAGE_MARGIN_PX}px`;
}

/** Short messages stay readable, and dismissible, above every dialog. */
export function MessageLayer({ children }: { children: ReactNode }) {
  useLayoutEffect(() => placeMessages(messageHost!));
  if (!messageHost) {
    messageHost = createHost(LEVELS.messages);
    Object.assign(messageHost.style, {
      flexDirection: "column-reverse",
      alignItems: "flex-end",
      gap: "8px",
      padding: `${MESSAGE_MARGIN_PX}px`,
      pointerEvents: "none",
    });
    messageHost.ariaLive = "polite";
    document.body.append(messageHost);
    updateInertElements();
  }
  return createPortal(children, messageHost);
}
