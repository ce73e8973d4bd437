/*
 * Turns the command line into the host's start options and fills in defaults. Unknown options, a
 * port out of range and an unreadable deployment file throw, so the caller gets either complete
 * options or an error.
 */
import { readFileSync } from "node:fs";
import { resolve } from "node:path";
import { parseArgs } from "node:util";
import { type Deployment, parseDeployment } from "../src/platform/deployment";
import { defaultDataFolder } from "./data-folder";

export const USAGE = `npm start -- [--port NUMMER] [--data ORDNER] [--no-open] [--deployment DATEI] [--forget-pin]`;

export interface StartOptions {
  /** Undefined: the usual port, or any other when that is taken. */
  port: number | undefined;
  dataFolder: string;
  isOpening: boolean;
  /** The administrator no longer knows the PIN. */
  isPinForgotten: boolean;
  deployment: Partial<Deployment>;
}

export function parseStartOptions(args: string[]): StartOptions {
  const { values } = parseArgs({
    args,
    options: {
      port: { type: "string" },
      data: { type: "string" },
      "no-open": { type: "boolean" },
      deployment: { type: "string" },
      "forget-pin": { type: "boolean" },
    },
  });
  const port = values.port === undefined ? undefined : Number(values.port);
  // Text such as 80a becomes NaN and fails isInteger, as do fractions. 0 and 65535 pass, 65536
  // does not.
  if (port !== undefined && !(Number.isInteger(port) && port >= 0 && port < 65536)) {
    throw new Error(`Keine Portnummer: ${values.port}`);
  }
  // A relative data folder is resolved against the working directory at this moment.
  return {
    port,
    dataFolder: resolve(values.data ?? defaultDataFolder()),
    isOpening: !values["no-open"],
    isPinForgotten: Boolean(values["forget-pin"]),
    deployment: values.deployment ? readDeployment(values.deployment) : {},
  };
}

/**
 * A missing file, broken JSON and refused content all end in one message that names the path.
 */
function readDeployment(path: string): Partial<Deployment> {
  try {
    return parseDeployment(JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    throw new Error(`Deployment-Datei ${path}: ${(error as Error).message}`);
  }
}
