/*
 * Draws NotSetUp whatever receipt it is given; the props only fix what a caller has to pass.
 */
import type { Receipt } from "../sales/types";
import { NotSetUp } from "../shell/not-set-up";
import type { OverFogProps } from "./catalog-stage";

export interface PaidReceiptOverlayProps extends OverFogProps {
  receipt: Receipt;
}

/** The paper of a paid receipt. */
export function PaidReceiptOverlay(_props: PaidReceiptOverlayProps) {
  return <NotSetUp />;
}
