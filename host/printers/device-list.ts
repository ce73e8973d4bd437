/*
 * Fetches a printer's device list over HTTPS from an address that a page supplies. checkAddress
 * lets through one path on the configured port, and only IPv4 hosts in private networks or in
 * usedPrinterHosts. fetchDeviceList then returns the body whole, or rejects on a timeout, a wrong
 * status or too many bytes.
 */
import { request } from "node:https";
import { BlockList, isIPv4 } from "node:net";
import { getDeployment } from "../../src/platform/deployment";

const LIST_PATH = "/epson_eposdevice/getDeviceList.cgi?group=group_all";
const TIMEOUT_MS = 3_000;
const MAX_BYTES = 256 * 1024;

const privateNetworks = new BlockList();
for (const [address, prefix] of [
  ["10.0.0.0", 8],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
  ["169.254.0.0", 16],
  ["127.0.0.0", 8],
] as const) {
  privateNetworks.addSubnet(address, prefix);
}

/** Printers of this till that stand outside the private networks. */
export const usedPrinterHosts = new Set<string>();

/** Fetches that list and nothing else: the address comes from a page. */
function checkAddress(text: string): URL {
  const url = new URL(text);
  const isList = url.protocol === "https:" && url.pathname + url.search === LIST_PATH && !url.username && !url.password;
  // URL leaves the port empty when it is the default of https, hence the 443.
  const isUsualPort = Number(url.port || 443) === getDeployment().printerHttpsPort;
  // A host name is refused, as it could resolve to any address. URL has already turned spellings
  // such as 127.1 into 127.0.0.1.
  const isPrinter = isIPv4(url.hostname) && (privateNetworks.check(url.hostname) || usedPrinterHosts.has(url.hostname));
  if (!isList || !isUsualPort || !isPrinter) throw new Error("Not the device list of a printer");
  return url;
}

export async function fetchDeviceList(text: string): Promise<Buffer> {
  const url = checkAddress(text);
  return new Promise((resolve, reject) => {
    // The certificate is one that the printer made for itself.
    const options = { rejectUnauthorized: false, signal: AbortSignal.timeout(TIMEOUT_MS) };
    const asking = request(url, options, async (response) => {
      try {
        const chunks: Buffer[] = [];
        let size = 0;
        for await (const chunk of response as AsyncIterable<Buffer>) {
          chunks.push(chunk);
          size += chunk.length;
          // Counted while reading, so a long answer never piles up in memory. The throw leaves the
          // loop, which also destroys the response.
          if (size > MAX_BYTES) throw new Error("The list is too long");
        }
        if (response.statusCode !== 200) throw new Error(`HTTP ${response.statusCode}`);
        resolve(Buffer.concat(chunks));
      } catch (error) {
        reject(error);
      }
    });
    asking.on("error", reject);
    asking.end();
  });
}
