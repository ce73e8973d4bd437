import { hostModules, tseSessions } from "../../host/modules/index";
import { createStoredUpload } from "../../host/modules/stored-upload";
import { startHost } from "../../host/server";
import { setDeployment } from "../../src/platform/deployment";

/** A host of its own process, so that tests can kill it. Arguments: page folder, data folder, port, deployment. */
const [pageFolder = "", dataFolder = "", port, deployment = "{}"] = process.argv.slice(2);
tseSessions.keepIn(dataFolder);
setDeployment(JSON.parse(deployment));
const host = await startHost({
  pageFolder,
  dataFolder,
  port: Number(port),
  deployment: JSON.parse(deployment),
  modules: { ...hostModules, StoredUpload: createStoredUpload(dataFolder) },
});
console.log(host.loginAddress());
