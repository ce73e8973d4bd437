/*
 * Starts the till; the host is imported last because the build writes it.
 */
import { buildChanged } from "./build.js";
import { ensurePackages } from "./install.js";

await ensurePackages();
await buildChanged(["host", "device"]);
await import("../build/host/main.js");
