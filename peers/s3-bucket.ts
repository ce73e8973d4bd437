/*
 * Plays one storage bucket over HTTPS, with a second server that shows its content. A request is
 * first judged by its host name, which carries bucket and region; a PUT then meets the mishap
 * chosen for it, the signature check and the object store. Refusals are XML documents with an
 * error code. The signature is computed anew from the received request and compared, so the client
 * must sign exactly what it sends. Mishaps can drop the answer before or after the object is
 * stored.
 */
import { createHash } from "node:crypto";
import { AwsV4Signer } from "aws4fetch";
import { escapeHtml } from "../src/base/escape-html";
import { createServerIdentity } from "./certificates";
import { dripWithoutEnd } from "./endless-sender";
import { type Peer, type PeerAnswer, type ReceivedRequest, startPeer } from "./peer";
import { type BucketObject, openObjectStore, VIEW_PATH } from "./s3/object-store";

const MAX_CLOCK_ERROR_MS = 15 * 60_000;
const MAX_OBJECT_BYTES = 256 * 1024 * 1024;
/** Regions whose addresses lead here. */
const REGIONS = ["eu-central-1", "eu-west-1", "us-east-1"];
/**
 * The groups are, in order, the key id, the day, the region, the signed header names and the
 * signature. The signature must have 64 lower-case hex digits, so it can't be empty in the
 * comparison later on.
 */
const AUTHORIZATION =
  /^AWS4-HMAC-SHA256 Credential=([^/]+)\/(\d{8})\/([^/]+)\/s3\/aws4_request, ?SignedHeaders=([^,]+), ?Signature=([0-9a-f]{64})$/;

/** What becomes of an upload that was right; the last two leave the till without its answer. */
export type S3Mishap = "none" | "AccessDenied" | "SlowDown" | "cut" | "cut-after-storing" | "drip-after-storing";

/**
 * Codes that aren't listed, such as AccessDenied or SignatureDoesNotMatch, are answered with 403
 * by refuse.
 */
const STATUS_BY_CODE: Record<string, number> = {
  AuthorizationHeaderMalformed: 400,
  XAmzContentSHA256Mismatch: 400,
  PermanentRedirect: 301,
  TemporaryRedirect: 307,
  NoSuchBucket: 404,
  MissingContentLength: 411,
  MethodNotAllowed: 405,
  SlowDown: 503,
};

export interface S3BucketOptions {
  port?: number;
  /** Shows the bucket's content to people, without a login. */
  viewPort?: number;
  /** Where the objects are kept as files; without it, they are gone with the peer. */
  folder?: string;
  bucket?: string;
  region?: string;
  /** How an upload to another region is answered. */
  wrongRegionCode?: "AuthorizationHeaderMalformed" | "PermanentRedirect" | "TemporaryRedirect";
}

export interface S3BucketPeer extends Peer {
  objects: ReadonlyMap<string, BucketObject>;
  bucket: string;
  accessKey: string;
  secretKey: string;
  viewUrl: string;
  /** For the till's deployment: leads the bucket's real addresses here. */
  deployment: { serverAddresses: Record<string, string>; serverCaCertificate: string };
  /** Asked for each upload. */
  setMishaps(next: () => S3Mishap): void;
}

/**
 * The details stand between the message and the request id. Their values are escaped, but their
 * names become tags as they are.
 */
function refuse(code: string, message: string, details: Record<string, string> = {}): PeerAnswer {
  const elements = Object.entries({ Code: code, Message: message, ...details, RequestId: "4442587FB7D0A2F9" });
  const inner = elements.map(([name, value]) => `<${name}>${escapeHtml(value)}</${name}>`).join("");
  return {
    status: STATUS_BY_CODE[code] ?? 403,
    headers: { "Content-Type": "application/xml" },
    body: `<?xml version="1.0" encoding="UTF-8"?>\n<Error>${inner}</Error>`,
  };
}

function parseAmzDate(text: string): number {
  // Puts the separators into the compact form so that Date.parse can read it. Text in another form
  // stays unchanged and gives NaN if it can't be parsed, which the caller has to allow for.
  return Date.parse(text.replace(/^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/, "$1-$2-$3T$4:$5:$6Z"));
}

/** One bucket of an object storage that checks every signature over the bytes that it received. */
export async function startS3Bucket(options: S3BucketOptions = {}): Promise<S3BucketPeer> {
  const {
    bucket = "kolvani-sicherung",
    region = "eu-central-1",
    wrongRegionCode = "AuthorizationHeaderMalformed",
  } = options;
  const accessKey = "AKIADEMOKOLVANI00001";
  const secretKey = "demo/Secret+Key/of/the/simulated/bucket1";
  const store = openObjectStore(options.folder);
  // The other regions are included so that an upload to the wrong one still gets a certificate for
  // its host name and reaches checkPlace, which explains the mistake.
  const hostNames = [`*.s3.amazonaws.com`, ...REGIONS.map((name) => `*.s3.${name}.amazonaws.com`)];
  const identity = await createServerIdentity(hostNames);
  let nextMishap = (): S3Mishap => "none";

  async function checkSignature({ method, path, headers, body }: ReceivedRequest): Promise<PeerAnswer | undefined> {
    const parts = AUTHORIZATION.exec(headers.authorization ?? "");
    if (!parts) return refuse("AccessDenied", "Access Denied");
    const [, id, day, signedRegion, names = "", signature = ""] = parts;
    const time = String(headers["x-amz-date"] ?? "");
    if (id !== accessKey)
      return refuse("InvalidAccessKeyId", "The AWS Access Key Id you provided does not exist in our records.");
    if (signedRegion !== region) {
      const message = `The authorization header is malformed; the region '${signedRegion}' is wrong; expecting '${region}'`;
      return refuse("AuthorizationHeaderMalformed", message, { Region: region });
    }
    // Written as a negated "at most" because a comparison with NaN is false: an unreadable time is
    // refused too, where a plain "greater than" would let it pass. The time must also begin with
    // the day named in the credential.
    if (!time.startsWith(day!) || !(Math.abs(Date.now() - parseAmzDate(time)) <= MAX_CLOCK_ERROR_MS)) {
      return refuse(
        "RequestTimeTooSkewed",
        "The difference between the request time and the current time is too large.",
      );
    }
    // The signer below gets no body and covers the value of this header alone. Comparing that
    // value with the hash of the received bytes is what ties the signature to the content.
    if (headers["x-amz-content-sha256"] !== createHash("sha256").update(body).digest("hex")) {
      return refuse(
        "XAmzContentSHA256Mismatch",
        "The provided 'x-amz-content-sha256' header does not match what was computed.",
      );
    }
    const signed = names.split(";");
    // Header names arrive in lower case from Node, so the prefix test finds each x-amz header. One
    // that is present but unsigned could be changed without the signature noticing.
    const mustBeSigned = ["host", ...Object.keys(headers).filter((name) => name.startsWith("x-amz-"))];
    if (mustBeSigned.some((name) => !signed.includes(name))) {
      return refuse("AccessDenied", "There were headers present in the request which were not signed");
    }
    // The host is left out because the signer takes it from the URL.
    const signedHeaders = signed.filter((name) => name !== "host").map((name) => [name, String(headers[name] ?? "")]);
    // Signs the same request with the same time stamp as the client. The option for all headers is
    // needed because the signer otherwise skips some, such as content-type, and a client that
    // signed them would get a different result.
    const due = await new AwsV4Signer({
      method,
      url: `https://${headers.host}${path}`,
      headers: Object.fromEntries(signedHeaders),
      accessKeyId: accessKey,
      secretAccessKey: secretKey,
      service: "s3",
      region,
      datetime: time,
      allHeaders: true,
    }).sign();
    if (due.headers.get("authorization")?.endsWith(signature)) return undefined;
    return refuse(
      "SignatureDoesNotMatch",
      "The request signature we calculated does not match the signature you provided.",
    );
  }

  /** Undefined where the request has come to the right place. */
  function checkPlace(host = ""): PeerAnswer | undefined {
    // "box.s3.eu-west-1.amazonaws.com" gives "box" and "eu-west-1", while "box.s3.amazonaws.com"
    // gives no region and is accepted for the right bucket. A host that doesn't match, even
    // because of a port at its end, leaves the bucket undefined and counts as unknown.
    const [, calledBucket, calledRegion] = /^(.+?)\.s3(?:\.([\w-]+))?\.amazonaws\.com$/.exec(host) ?? [];
    if (calledBucket !== bucket) return refuse("NoSuchBucket", "The specified bucket does not exist");
    if (!calledRegion || calledRegion === region) return undefined;
    if (wrongRegionCode === "AuthorizationHeaderMalformed") {
      const message = `The authorization header is malformed; the region '${calledRegion}' is wrong; expecting '${region}'`;
      return refuse(wrongRegionCode, message, { Region: region });
    }
    const endpoint = `${bucket}.s3.${region}.amazonaws.com`;
    // Depending on the chosen code this becomes a 301 or a 307; the right endpoint stands both in
    // the XML and in the Location header.
    const answer = refuse(wrongRegionCode, "Please send all future requests to this endpoint.", { Endpoint: endpoint });
    return {
      ...answer,
      headers: { ...answer.headers, Location: `https://${endpoint}/`, "x-amz-bucket-region": region },
    };
  }

  async function put(request: ReceivedRequest): Promise<PeerAnswer> {
    if (!request.headers["content-length"])
      return refuse("MissingContentLength", "You must provide the Content-Length.");
    const refusal = await checkSignature(request);
    if (refusal) return refusal;
    const content = { type: String(request.headers["content-type"]), bytes: request.body };
    // The key is the path without its first slash, decoded: "/a%20b.txt" is kept as "a b.txt".
    store.put(decodeURIComponent(request.path.slice(1)), content);
    return { headers: { ETag: `"${createHash("md5").update(request.body).digest("hex")}"` } };
  }

  const peer = await startPeer({
    name: "S3 bucket",
    identity,
    port: options.port,
    maxBodyBytes: MAX_OBJECT_BYTES,
    async answer(request, response) {
      const { method, path, headers } = request;
      const misplaced = checkPlace(headers.host);
      if (method === "HEAD" && path === "/") {
        // A bucket called in the wrong region isn't a 404 here. The answer names the right region
        // even with status 403, so a client can find it without credentials.
        const status = misplaced?.status === 404 ? 404 : headers.authorization ? 200 : 403;
        return { status, headers: status === 404 ? {} : { "x-amz-bucket-region": region } };
      }
      if (misplaced) return misplaced;
      if (method !== "PUT") return refuse("MethodNotAllowed", "The specified method is not allowed.");
      // Asked once for each PUT that names the right place, before its signature is checked, so an
      // upload that is refused afterwards uses up a mishap too.
      const mishap = nextMishap();
      if (mishap === "AccessDenied") return refuse(mishap, "Access Denied");
      if (mishap === "SlowDown") return refuse(mishap, "Please reduce your request rate.");
      // With "cut" the object is not stored; with the two later mishaps it is stored if put
      // accepts it, and the client can't tell the difference.
      const answer = mishap === "cut" ? undefined : await put(request);
      if (mishap === "none") return answer;
      if (mishap === "drip-after-storing") dripWithoutEnd(response);
      else response.destroy();
    },
  });
  const view = await startPeer({
    name: "S3 bucket's content",
    port: options.viewPort,
    answer: () => ({ status: 404 }),
    answerControl: store.show,
  });

  // Host and port without the scheme, as the target for each of the bucket's host names on port
  // 443.
  const address = peer.url.replace("https://", "");
  return {
    ...peer,
    objects: store.objects,
    bucket,
    accessKey,
    secretKey,
    viewUrl: view.url + VIEW_PATH,
    deployment: {
      serverAddresses: Object.fromEntries(hostNames.map((name) => [`${name.replace("*", bucket)}:443`, address])),
      serverCaCertificate: identity.caCertificate,
    },
    setMishaps(next) {
      nextMishap = next;
    },
    close: async () => {
      await Promise.all([peer.close(), view.close()]);
    },
  };
}
