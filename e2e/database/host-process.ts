import { hostModules, tseSessions } from "../../host/modules/index";
import { startHost } from "../../host/server";

/** A host of its own process, so that tests can kill it. Arguments: page folder, data folder, port, deployment. */
const [pageFolder = "", dataFolder = "", port, deployment = "{}"] = process.argv.slice(2);
tseSessions.keepIn(dataFolder);
const host = await startHost({
  pageFolder,
  dataFolder,
  port: Number(port),
  deployment: JSON.parse(deployment),
  modules: hostModules,
});
console.log(host.loginAddress());
