import { toMessage } from "../base/values";
import { getPlatform } from "../platform/platform";
import { onDatabaseReplaced } from "../storage/database-replaced";
import { parseS3BucketConfig, type S3BackupSettings } from "../storage/settings/s3-backup";
import { buildS3Host, DEFAULT_S3_REGION, signS3PutRequest } from "./s3-signing";
import type { UploadBody, UploadResponse } from "./upload-body";

/** An upload that stands still for so long is given up, however large it is, and so is an answer that takes longer. */
const IDLE_TIMEOUT_MS = 60_000;

export interface S3PutInput extends S3BackupSettings {
  /** Without the bucket's prefix. */
  objectKey: string;
  body: UploadBody;
  signal?: AbortSignal;
}

export interface S3PutResult {
  bucket: string;
  /** As sent, with the bucket's prefix. */
  objectKey: string;
  region: string;
}

/** What S3 answers instead of taking an upload. */
class S3RefusalError extends Error {
  override readonly name = "S3RefusalError";

  constructor(
    readonly status: number,
    readonly code: string,
    detail: string,
  ) {
    super([`S3 PUT failed (${status})`, code, detail].filter(Boolean).join(": "));
  }
}

const ACCOUNT_CODES = [
  "InvalidAccessKeyId",
  "SignatureDoesNotMatch",
  "RequestTimeTooSkewed",
  "NoSuchBucket",
  "SlowDown",
];

/** Whether other uploads will most likely meet the same end. */
export function concernsWholeBucket(error: unknown): boolean {
  return !(error instanceof S3RefusalError) || error.status >= 500 || ACCOUNT_CODES.includes(error.code);
}

const regionByBucket = new Map<string, string>();

export const clearS3RegionCache = (): void => regionByBucket.clear();
onDatabaseReplaced(clearS3RegionCache);

/** Never fails: without an answer it is the usual region. */
export async function discoverS3BucketRegion(bucket: string, signal?: AbortSignal): Promise<string> {
  const known = regionByBucket.get(bucket);
  if (known || !bucket.trim()) return known ?? DEFAULT_S3_REGION;
  try {
    const url = `https://${buildS3Host(bucket)}/`;
    const { headers } = await getPlatform().https.request({ url, method: "HEAD", signal });
    return rememberRegion(bucket, headers["x-amz-bucket-region"]) ?? DEFAULT_S3_REGION;
  } catch {
    return DEFAULT_S3_REGION;
  }
}

/** It came from outside and becomes part of a host name. */
function rememberRegion(bucket: string, answered = ""): string | undefined {
  const region = answered.trim();
  if (!/^[a-z\d-]+$/i.test(region)) return undefined;
  regionByBucket.set(bucket, region);
  return region;
}

export async function putS3Object(input: S3PutInput): Promise<S3PutResult> {
  const { bucket, prefix } = parseS3BucketConfig(input.bucket);
  if (!bucket) throw new Error("S3 bucket is not configured");
  if (!input.accessKey.trim() || !input.secretKey.trim()) throw new Error("S3 credentials are not configured");
  const objectKey = prefix + input.objectKey.replace(/^\/+/, "");
  // On its way into the URL such a part would vanish, and the signature be wrong.
  if (objectKey.split("/").some((part) => /^\.\.?$/.test(part))) throw new Error("S3 bucket has an invalid path");
  const put = (region: string) => sendSigned({ ...input, bucket, region, objectKey });

  let region = input.region.trim() || (await discoverS3BucketRegion(bucket, input.signal));
  let response = await put(region);
  const betterRegion = isOk(response) ? undefined : findRegion(response);
  if (betterRegion && betterRegion !== region && rememberRegion(bucket, betterRegion)) {
    region = betterRegion;
    response = await put(region);
  }
  if (isOk(response)) return { bucket, objectKey, region };
  const xml = readText(response);
  throw new S3RefusalError(response.status, findElement(xml, "Code"), findElement(xml, "Message"));
}

function sendSigned({ body, signal, ...request }: S3PutInput): Promise<UploadResponse> {
  const { url, headers } = signS3PutRequest({ ...request, bodySha256: body.sha256 });
  return body.send({
    url,
    method: "PUT",
    headers,
    idleTimeoutMs: IDLE_TIMEOUT_MS,
    hasShortAnswer: true,
    signal,
  });
}

const isOk = ({ status }: UploadResponse) => status >= 200 && status < 300;
const readText = ({ body }: UploadResponse) => new TextDecoder().decode(body);

function findRegion(response: UploadResponse): string {
  const xml = readText(response);
  return (
    response.headers["x-amz-bucket-region"]?.trim() ||
    findElement(xml, "Region") ||
    /expecting '([a-z\d-]+)'/i.exec(decodeXml(xml))?.[1] ||
    ""
  );
}

function findElement(xml: string, name: string): string {
  return toMessage(decodeXml(new RegExp(`<${name}>([^<]*)</${name}>`, "i").exec(xml)?.[1] ?? ""));
}

const XML_CHARACTERS: Record<string, string> = {
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  "#39": "'",
  "#34": '"',
  amp: "&",
};

function decodeXml(text: string): string {
  return text.replace(/&(#?\w+);/g, (entity, name: string) => XML_CHARACTERS[name] ?? entity);
}
