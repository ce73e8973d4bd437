import { startHost } from "../../host/server";

/** A host of its own process, so that tests can kill it. Arguments: page folder, data folder, port. */
const [pageFolder = "", dataFolder = "", port] = process.argv.slice(2);
const host = await startHost({ pageFolder, dataFolder, port: Number(port), deployment: {}, modules: {} });
console.log(host.loginAddress());
