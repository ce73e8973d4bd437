import { createHostModules } from "../../host/modules/index";
import { startHost } from "../../host/server";
import { setDeployment } from "../../src/platform/deployment";

/** A host of its own process, so that tests can kill it. Arguments: page folder, data folder, address, port, key, deployment. */
const [pageFolder = "", dataFolder = "", address = "", port, key = "", deployment = "{}"] = process.argv.slice(2);
setDeployment(JSON.parse(deployment));
const host = await startHost({
  address,
  pageFolder,
  dataFolder,
  port: Number(port),
  key,
  deployment: JSON.parse(deployment),
  modules: createHostModules(dataFolder),
});
console.log(host.address);
