import { hmac } from "@noble/hashes/hmac.js";
import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex } from "@noble/hashes/utils.js";
import { sha256Bytes, utf8ToBytes } from "../base/bytes";

export const DEFAULT_S3_REGION = "eu-central-1";

export interface S3PutRequest {
  bucket: string;
  region: string;
  /** With the bucket's prefix. */
  objectKey: string;
  bodySha256: string;
  accessKey: string;
  secretKey: string;
  /** Default: by the key's ending. */
  contentType?: string;
  now?: Date;
}

export interface S3SignedRequest {
  url: string;
  headers: Record<"Content-Type" | "x-amz-content-sha256" | "x-amz-date" | "Authorization", string>;
}

const toBytes = (value: Uint8Array | string) => (typeof value === "string" ? utf8ToBytes(value) : value);

export function hmacSha256Bytes(key: Uint8Array | string, message: Uint8Array | string): Uint8Array {
  return hmac(sha256, toBytes(key), toBytes(message));
}

export function encodeRfc3986(text = ""): string {
  return encodeURIComponent(text).replace(/[!'()*]/g, (character) => {
    return `%${character.charCodeAt(0).toString(16).toUpperCase()}`;
  });
}

export function formatAmzDate(date = new Date()): { amzDate: string; dateStamp: string } {
  const amzDate = date.toISOString().replace(/[-:]|\.\d{3}/g, "");
  return { amzDate, dateStamp: amzDate.slice(0, 8) };
}

const isTarKey = (objectKey: string): boolean => /\.tar$/i.test(objectKey);

/** Bucket and region become a host name: anything else in them would send the shop's data to another server. */
export function buildS3Host(bucket: string, region = ""): string {
  for (const [name, value] of Object.entries({ bucket, region })) {
    if (!/^[a-z\d.-]*$/i.test(value)) throw new Error(`S3 ${name} may only hold letters, digits, "." and "-"`);
  }
  // In small letters, as it goes out: the signature covers it.
  return [bucket, "s3", region, "amazonaws.com"].filter(Boolean).join(".").toLowerCase();
}

/** AWS Signature Version 4 of an upload in one piece. The body and the content type must go out exactly as signed. */
export function signS3PutRequest(request: S3PutRequest): S3SignedRequest {
  const objectKey = request.objectKey.replace(/^\/+/, "");
  const region = request.region.trim().toLowerCase() || DEFAULT_S3_REGION;
  const host = buildS3Host(request.bucket.trim(), region);
  const path = `/${objectKey.split("/").map(encodeRfc3986).join("/")}`;
  const contentType = request.contentType ?? (isTarKey(objectKey) ? "application/x-tar" : "text/plain; charset=utf-8");
  const { amzDate, dateStamp } = formatAmzDate(request.now);
  const signed = [
    ["content-type", contentType],
    ["host", host],
    ["x-amz-content-sha256", request.bodySha256],
    ["x-amz-date", amzDate],
  ] as const;
  const signedNames = signed.map(([name]) => name).join(";");
  const canonicalRequest = [
    "PUT",
    path,
    "",
    ...signed.map(([name, value]) => `${name}:${value}`),
    "",
    signedNames,
    request.bodySha256,
  ].join("\n");
  const scope = `${dateStamp}/${region}/s3/aws4_request`;
  const textToSign = ["AWS4-HMAC-SHA256", amzDate, scope, bytesToHex(sha256Bytes(canonicalRequest))].join("\n");
  const signingKey = scope.split("/").reduce(hmacSha256Bytes, utf8ToBytes(`AWS4${request.secretKey.trim()}`));
  const signature = bytesToHex(hmacSha256Bytes(signingKey, textToSign));
  const credential = `${request.accessKey.trim()}/${scope}`;
  return {
    url: `https://${host}${path}`,
    headers: {
      "Content-Type": contentType,
      "x-amz-content-sha256": request.bodySha256,
      "x-amz-date": amzDate,
      Authorization: `AWS4-HMAC-SHA256 Credential=${credential}, SignedHeaders=${signedNames}, Signature=${signature}`,
    },
  };
}
