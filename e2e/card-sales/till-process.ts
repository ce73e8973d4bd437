import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { build } from "vite";
import type { TillCommands, TillStart } from "./till";

const ROOT = join(import.meta.dirname, "..", "..");
const OUT_DIR = "build/card-till";
/** As in the unit tests: the component kit's files for the web are ES modules that Node alone can't load. */
const KIT = ["react-native-paper", "react-native-safe-area-context"];

export async function buildTill(): Promise<void> {
  await build({
    root: ROOT,
    configFile: false,
    logLevel: "error",
    publicDir: false,
    resolve: {
      extensions: [".web.js", ".ts", ".tsx", ".mjs", ".js", ".json"],
      alias: KIT.map((name) => ({
        find: new RegExp(`^${name}$`),
        replacement: `${ROOT}/node_modules/${name}/lib/module/index.js`,
      })),
    },
    ssr: { noExternal: true, external: ["better-sqlite3", "undici", "mqtt"] },
    build: { ssr: "e2e/card-sales/till.ts", outDir: OUT_DIR, emptyOutDir: true, target: "node20" },
  });
}

type Answer = { id: number; value?: unknown; error?: string };

export class TillProcess {
  private child: ChildProcess | null = null;
  private readonly waiting = new Map<number, (answer: Answer) => void>();
  private lastId = 0;
  /** What it wrote, for whoever has to find out what went wrong. */
  readonly log: string[] = [];

  constructor(private readonly options: Omit<TillStart, "nowMs">) {}

  start(): void {
    const options: TillStart = { ...this.options, nowMs: Date.now() };
    const child = fork(join(ROOT, OUT_DIR, "till.js"), [JSON.stringify(options)], {
      stdio: ["ignore", "pipe", "pipe", "ipc"],
    });
    for (const stream of [child.stdout!, child.stderr!]) {
      stream.setEncoding("utf8").on("data", (text: string) => this.log.push(text));
    }
    child.on("message", (answer: Answer) => this.waiting.get(answer.id)?.(answer));
    this.child = child;
  }

  /** As a power cut does. Commands that still wait for an answer get none. */
  async kill(): Promise<void> {
    const { child } = this;
    this.child = null;
    if (!child) return;
    const ended = once(child, "exit");
    child.kill("SIGKILL");
    await ended;
    for (const settle of this.waiting.values()) settle({ id: 0 });
    this.waiting.clear();
  }

  call<Name extends keyof TillCommands>(
    name: Name,
    ...args: Parameters<TillCommands[Name]>
  ): Promise<Awaited<ReturnType<TillCommands[Name]>>> {
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiting.set(id, ({ value, error }) => {
        this.waiting.delete(id);
        if (error) reject(new Error(error));
        else resolve(value as Awaited<ReturnType<TillCommands[Name]>>);
      });
      // A press on a till that has just died does nothing.
      if (this.child) this.child.send({ id, name, args });
      else this.waiting.get(id)?.({ id });
    });
  }
}
