import { COMMON_ADDRESS } from "../../host/access";
import { createHostModules } from "../../host/modules/index";
import { startHost } from "../../host/server";
import { setDeployment } from "../../src/platform/deployment";

/** A host of its own process, so that tests can kill it. Arguments: page folder, data folder, port, key, deployment. */
const [pageFolder = "", dataFolder = "", port, key = "", deployment = "{}"] = process.argv.slice(2);
setDeployment(JSON.parse(deployment));
const host = await startHost({
  // The same each time, so that an open page finds the host again.
  address: COMMON_ADDRESS,
  pageFolder,
  dataFolder,
  port: Number(port),
  key,
  deployment: JSON.parse(deployment),
  modules: createHostModules(dataFolder),
});
console.log(host.address);
