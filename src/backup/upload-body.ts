import type { HttpsRequest, HttpsResponse } from "../platform/https";
import { getPlatform, nativeModule } from "../platform/platform";
import type { StoredBody } from "../platform/stored-upload";
import { initDatabase } from "../storage/database";

export type UploadResponse = Omit<HttpsResponse, "text">;

/** What an upload carries. Its hash is known before, since the signature needs it. */
export interface UploadBody {
  sha256: string;
  send(request: HttpsRequest): Promise<UploadResponse>;
}

export function createBytesBody(sha256: string, bytes: Uint8Array): UploadBody {
  return { sha256, send: (request) => getPlatform().https.request({ ...request, body: bytes }) };
}

/** The device host reads the pieces itself; elsewhere the page has to gather them. */
export function createPiecesBody(sha256: string, stored: StoredBody): UploadBody {
  return {
    sha256,
    async send(request) {
      const upload = nativeModule("StoredUpload");
      return upload
        ? upload.send(request, stored)
        : getPlatform().https.request({ ...request, body: await gather(stored) });
    },
  };
}

async function gather({ sql, ids, byteLength }: StoredBody): Promise<Uint8Array> {
  const whole = new Uint8Array(byteLength);
  let offset = 0;
  for (const id of ids) {
    const { rows } = await initDatabase().executeAsync(sql, [id]);
    const bytes = rows.item(0)?.bytes as Uint8Array;
    whole.set(bytes, offset);
    offset += bytes.length;
  }
  return whole;
}
