import { isRecord, parseJson, trimmedText } from "../../base/values";
import { getDeployment } from "../../platform/deployment";
import { getHostKey, HOST_KEY_HEADER } from "../../platform/host-key";

const DEVICE_LIST_PATH = "/epson_eposdevice/getDeviceList.cgi?group=group_all";
const RELAY_PATH = "/__sync_proxy?url=";
const REQUEST_TIMEOUT_MS = 3000;
const MODEL_FIELDS = ["modelName", "productName", "deviceName", "printerName", "model"];
const SERIAL_FIELDS = ["serial", "serialNumber"];

export interface PrinterIdentity {
  productName?: string;
  serial?: string;
}

/** Undefined when the list names no receipt printer, or says nothing of it. */
function readDeviceList(list: unknown): PrinterIdentity | undefined {
  const printer = (Array.isArray(list) ? list : []).find(
    (entry) => isRecord(entry) && (entry.deviceType === "type_printer" || entry.deviceId === "local_printer"),
  );
  const pick = (fields: string[]) => fields.map((field) => trimmedText(printer?.[field])).find(Boolean);
  const productName = pick(MODEL_FIELDS);
  const serial = pick(SERIAL_FIELDS);
  if (!productName && !serial) return undefined;
  return { ...(productName && { productName }), ...(serial && { serial }) };
}

function listAddresses(host: string): string[] {
  const { printerHttpPort, printerHttpsPort } = getDeployment();
  const secure = `https://${host}${printerHttpsPort === 443 ? "" : `:${printerHttpsPort}`}${DEVICE_LIST_PATH}`;
  // Printers let no page read the list; the device host fetches it, where one has let this page in.
  if (getHostKey()) return [RELAY_PATH + encodeURIComponent(secure)];
  return [`http://${host}${printerHttpPort === 80 ? "" : `:${printerHttpPort}`}${DEVICE_LIST_PATH}`, secure];
}

/** Asks a network printer for its model and serial number; undefined when it keeps them to itself. */
export async function fetchDeviceInfo(address: string): Promise<PrinterIdentity | undefined> {
  const host = address.split(":")[0]?.trim();
  if (!host) return undefined;
  for (const url of listAddresses(host)) {
    try {
      const headers = url.startsWith(RELAY_PATH) ? { [HOST_KEY_HEADER]: getHostKey() } : undefined;
      const response = await fetch(url, { headers, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
      const identity = response.ok ? readDeviceList(parseJson(await response.text())) : undefined;
      if (identity) return identity;
    } catch {
      // The next address may do; without an identity the printer prints as well.
    }
  }
  return undefined;
}
