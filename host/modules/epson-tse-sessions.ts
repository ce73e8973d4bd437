import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const FILE_NAME = "epson-tse-sessions.json";

interface OpenSession {
  close(): Promise<void>;
}

/**
 * A printer keeps its TSE for a till whose connection broke off, until that session is ended by its number or about a
 * minute has gone by. So the numbers outlive the till.
 */
export class TseSessions {
  private file = "";
  private ids: Record<string, string> = {};
  private readonly open = new Map<string, OpenSession>();

  keepIn(folder: string): void {
    this.file = join(folder, FILE_NAME);
    try {
      this.ids = { ...JSON.parse(readFileSync(this.file, "utf8")) };
    } catch {
      // The first start, or a file torn by a power cut: the printer lets go by itself.
    }
  }

  /** The session that this till last had with the printer and didn't end. */
  lostId(printer: string): string | undefined {
    return this.ids[printer];
  }

  begin(printer: string, id: string): void {
    this.ids[printer] = id;
    this.save();
  }

  hold(printer: string, session: OpenSession): void {
    this.open.set(printer, session);
  }

  end(printer: string): void {
    this.open.delete(printer);
    delete this.ids[printer];
    this.save();
  }

  async closeAll(): Promise<void> {
    await Promise.all([...this.open.values()].map((session) => session.close()));
  }

  private save(): void {
    if (!this.file) return;
    try {
      if (Object.keys(this.ids).length) writeFileSync(this.file, JSON.stringify(this.ids), { mode: 0o600 });
      else rmSync(this.file, { force: true });
    } catch (error) {
      console.error("[EpsonTSE] The printer's session could not be noted:", error);
    }
  }
}
