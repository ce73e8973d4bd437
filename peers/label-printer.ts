/*
 * Simulates a ZPL label printer on a loopback port. The connection being served gathers its bytes
 * in a buffer, from which finished labels move to `labels` and status questions are answered by
 * `condition`. That object is read at each question, so changing it alters the next answer.
 */
import { type OneClientPort, openOneClientPort } from "./one-client-port";

export interface LabelPrinterCondition {
  isPaperOut: boolean;
  isPaused: boolean;
  isHeadOpen: boolean;
  isRibbonOut: boolean;
  /** As older ones do: with a fault, they say nothing instead of naming it. */
  isMuteWithFault: boolean;
  isSilent: boolean;
}

export interface LabelPrinterPeer extends OneClientPort {
  /** Whole formats, as they came. */
  labels: string[];
  /** What no label printer takes. */
  errors: string[];
  condition: LabelPrinterCondition;
}

const frame = (text: string) => `\x02${text}\x03\r\n`;
const flag = (value: boolean) => (value ? "1" : "0");

/**
 * Each pattern is tied to the start of the buffer. The `getvar` one includes the line end, so that
 * question waits until it has come.
 */
const QUESTIONS: [pattern: RegExp, answer: (condition: LabelPrinterCondition) => string][] = [
  [
    /^~HS/,
    ({ isPaperOut, isPaused, isHeadOpen, isRibbonOut }) =>
      frame(`030,${flag(isPaperOut)},${flag(isPaused)},1245,000,0,0,0,000,0,0,0`) +
      frame(`001,0,${flag(isHeadOpen)},${flag(isRibbonOut)},1,2,6,0,00000000,1,000`) +
      frame("1234,0"),
  ],
  [/^~HI/, () => frame("ZD421-203dpi ZPL,V93.21.16Z,8,8192KB")],
  [/^! U1 getvar "device\.unique_id"\r\n/, () => '"D2J204500123"'],
];

export async function startLabelPrinter(port = 0): Promise<LabelPrinterPeer> {
  const labels: string[] = [];
  const errors: string[] = [];
  const peer = {
    labels,
    errors,
    condition: {
      isPaperOut: false,
      isPaused: false,
      isHeadOpen: false,
      isRibbonOut: false,
      isMuteWithFault: false,
      isSilent: false,
    },
  };

  function isMute(): boolean {
    const { isSilent, isMuteWithFault, isPaperOut, isHeadOpen, isRibbonOut } = peer.condition;
    return isSilent || (isMuteWithFault && (isPaperOut || isHeadOpen || isRibbonOut));
  }

  const server = await openOneClientPort(port, (client) => {
    let text = "";
    client.on("data", (chunk: Buffer) => {
      // latin1 makes one character of each byte, so a UTF-8 letter split between two chunks
      // survives until the whole label is decoded.
      text += chunk.toString("latin1");
      for (;;) {
        text = text.trimStart();
        const label = /^\^XA[\s\S]*?\^XZ/.exec(text)?.[0];
        const question = QUESTIONS.find(([pattern]) => pattern.test(text));
        if (label) labels.push(Buffer.from(label, "latin1").toString("utf8"));
        else if (question && !isMute()) client.write(question[1](peer.condition));
        // A question is cut off even while mute, or it would block what follows. `~HS` gives 3;
        // without a match the loop ends.
        const length = label?.length ?? (question && question[0].exec(text)![0].length);
        if (!length) break;
        text = text.slice(length);
      }
      // A rest starting with `^`, `~` or `!` may be the beginning of a command and waits for the
      // next chunk.
      if (text && !/^[\^~!]/.test(text)) errors.push(text.slice(0, 40));
    });
  });
  return Object.assign(peer, server);
}
