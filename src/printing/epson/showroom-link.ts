/*
 * Plays the part of a printer link for a showroom, with a message channel in place of a device.
 * Opening subscribes to the channel's events and reports a fixed, connected status. Prints and
 * cuts are sent as ESC/POS bytes, and lastOkAt moves on when the channel takes a job or reports
 * one done. Closing ends the subscriptions.
 */
import { toRecord } from "../../base/values";
import { getShowroomChannelClient } from "../../storage/showroom";
import { buildEscPosCutBytes, encodeCanvasToEscPosBytes } from "../escpos/raster";
import { dataUrlToCanvas } from "../render/png-canvas";
import type { PrinterLink, ReportStatus } from "./printer-link";

const SHOWROOM_STATUS = {
  configured: true,
  connected: true,
  online: true,
  ip: "3D Showroom (kolvani-scene3d)",
  port: "postMessage",
  phase: "connected",
  lastError: null,
  coverOpen: false,
  paper: "ok",
  drawerOpen: false,
  productName: "Epson TM-m30III (3D Showroom)",
  serial: "TM-M30III-3D",
  admin: "",
  location: "3D Showroom",
} satisfies Parameters<ReportStatus>[0];

/**
 * Shared by all showroom links, so that two prints within the same millisecond still get different
 * ids.
 */
let jobCounter = 0;

/** The printer that stands in a 3D scene around the till. */
export function createShowroomLink(report: ReportStatus): PrinterLink {
  const channel = getShowroomChannelClient();
  let unsubscribes: (() => void)[] = [];

  // The channel's answer decides: if it did not take the job, this throws before anything is
  // reported, and the async callers turn that into a rejection.
  function send(isTaken: boolean, part: "printer" | "cash drawer", result: object = {}) {
    if (!isTaken) throw new Error(`3D Showroom ${part} channel is unavailable`);
    report({ lastOkAt: Date.now() });
    return { success: true, ...result };
  }

  return {
    async open() {
      unsubscribes = [
        channel.onPrinted((job) => {
          // A job that names no printer counts as this one's.
          if ((toRecord(job).printer ?? "epson") === "epson") report({ lastOkAt: Date.now() });
        }),
        channel.onDrawerChanged((drawerOpen) => report({ drawerOpen, lastOkAt: Date.now() })),
      ];
      report({ ...SHOWROOM_STATUS, lastOkAt: Date.now() });
    },
    refresh: async () => {},
    async print(dataUrl, { cut, pulseDrawer, jobId }) {
      const bytes = encodeCanvasToEscPosBytes(await dataUrlToCanvas(dataUrl), { cut, pulseDrawer });
      const id = jobId ?? `bon-${Date.now()}-${++jobCounter}`;
      return send(channel.printEscPos(bytes, { jobId: id }), "printer", { jobId: id });
    },
    async command(command) {
      // The drawer alone is opened through its own channel call; cutAndPulse instead puts the
      // pulse into the same bytes as the cut.
      if (command === "pulse") return send(channel.openDrawer(), "cash drawer");
      const pulseDrawer = command === "cutAndPulse";
      const jobId = `${pulseDrawer ? "cut-pulse" : "cut"}-${Date.now()}`;
      return send(channel.printEscPos(buildEscPosCutBytes({ pulseDrawer }), { jobId }), "printer");
    },
    close() {
      for (const unsubscribe of unsubscribes) unsubscribe();
    },
  };
}
