import { bytesToHex } from "@noble/hashes/utils.js";
import { afterEach, describe, expect, test } from "vitest";
import type { S3BucketOptions, S3BucketPeer } from "../../peers/s3-bucket";
import { sha256Bytes, utf8ToBytes } from "../base/bytes";
import { startBackupBucket } from "../testing/s3-peer";
import { signS3PutRequest } from "./s3-signing";
import { clearS3RegionCache, putS3Object } from "./s3-upload";
import { createBytesBody } from "./upload-body";

let bucket: S3BucketPeer | undefined;

afterEach(async () => {
  await bucket?.close();
  bucket = undefined;
  clearS3RegionCache();
});

const bodyOf = (text: string) => createBytesBody(bytesToHex(sha256Bytes(text)), utf8ToBytes(text));

async function start(options?: S3BucketOptions) {
  const peer = await startBackupBucket(options);
  bucket = peer;
  const settings = { bucket: peer.bucket, region: "", accessKey: peer.accessKey, secretKey: peer.secretKey };
  const listMethods = () => peer.requests.map(({ method, headers }) => `${method} ${headers.host?.split(".s3")[1]}`);
  return { peer, settings, listMethods };
}

test.each([
  [
    "a b/ü+1 (x).txt",
    "/a%20b/%C3%BC%2B1%20%28x%29.txt",
    "64c4625442a074476590ec04f8904d408a7194c7c10c6914dff50f0896082b0b",
  ],
  ["plain.txt", "/plain.txt", "29b083ecd296c5911c427f1bcccf24450abc4963c59f52151ee774caa7a0aae1"],
])("an upload of %s is signed as other implementations sign it", (objectKey, path, signature) => {
  const { url, headers } = signS3PutRequest({
    bucket: "examplebucket",
    region: " ",
    objectKey,
    bodySha256: bytesToHex(sha256Bytes("Käse €1\n")),
    accessKey: "AKIAIOSFODNN7EXAMPLE ",
    secretKey: "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY",
    now: new Date("2013-05-24T00:00:00.000Z"),
  });
  expect(url).toBe(`https://examplebucket.s3.eu-central-1.amazonaws.com${path}`);
  expect(headers.Authorization).toMatch(new RegExp(`Signature=${signature}$`));
});

describe("an upload", () => {
  test("arrives below the bucket's prefix with its bytes and type, in the region that the bucket names", async () => {
    const { peer, settings, listMethods } = await start({ region: "eu-west-1" });
    const input = { ...settings, bucket: `S3://${peer.bucket}/till 1+(a)/`, body: bodyOf("Käse €1\n") };
    await putS3Object({ ...input, objectKey: "/2025-01/receipt.txt" });
    await putS3Object({ ...input, objectKey: "2025-01/tse.TAR" });
    expect([...peer.objects].map(([key, { type, bytes }]) => [key, type, bytes.toString()])).toEqual([
      ["till 1+(a)/2025-01/receipt.txt", "text/plain; charset=utf-8", "Käse €1\n"],
      ["till 1+(a)/2025-01/tse.TAR", "application/x-tar", "Käse €1\n"],
    ]);
    expect(listMethods()).toEqual([
      "HEAD .amazonaws.com",
      "PUT .eu-west-1.amazonaws.com",
      "PUT .eu-west-1.amazonaws.com",
    ]);
  });

  test("arrives although a tablet began bucket and region with capitals", async () => {
    const { peer, settings } = await start();
    const capitals = { bucket: peer.bucket.toUpperCase(), region: "EU-Central-1" };
    await putS3Object({ ...settings, ...capitals, objectKey: "a.txt", body: bodyOf("a") });
    expect(peer.requests).toHaveLength(1);
    expect(peer.objects.size).toBe(1);
  });

  test.each(["AuthorizationHeaderMalformed", "PermanentRedirect", "TemporaryRedirect"] as const)(
    "to the wrong region is repeated once where %s names the right one",
    async (wrongRegionCode) => {
      const { settings, listMethods } = await start({ region: "eu-west-1", wrongRegionCode });
      const { region } = await putS3Object({ ...settings, region: "us-east-1", objectKey: "a.txt", body: bodyOf("a") });
      expect([region, ...listMethods()]).toEqual([
        "eu-west-1",
        "PUT .us-east-1.amazonaws.com",
        "PUT .eu-west-1.amazonaws.com",
      ]);
    },
  );

  test.each([
    [{ accessKey: " " }, "S3 credentials are not configured"],
    [{ bucket: "s3:///" }, "S3 bucket is not configured"],
    [{ bucket: "shop.evil.example#" }, 'S3 bucket may only hold letters, digits, "." and "-"'],
    [{ region: "x@evil.example/" }, 'S3 region may only hold letters, digits, "." and "-"'],
    [{ bucket: "shop/../other" }, "S3 bucket has an invalid path"],
    [{ secretKey: "wrong" }, "S3 PUT failed (403): SignatureDoesNotMatch: The request signature we calculated does"],
  ])("with %o fails and says why", async (wrong, message) => {
    const { peer, settings } = await start();
    const input = { ...settings, region: "eu-central-1", ...wrong, objectKey: "a.txt", body: bodyOf("a") };
    await expect(putS3Object(input)).rejects.toThrow(message);
    expect(peer.objects.size).toBe(0);
  });

  test("that is broken off leaves nothing behind", async () => {
    const { peer, settings } = await start();
    peer.setFaults({ stall: true });
    const body = bodyOf("x".repeat(5_000_000));
    const signal = AbortSignal.timeout(200);
    await expect(putS3Object({ ...settings, objectKey: "a.txt", body, signal })).rejects.toMatchObject({
      code: "aborted",
    });
    expect(peer.objects.size).toBe(0);
  });
});
