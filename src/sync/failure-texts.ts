import { t } from "../i18n";

/** Told in English by the line or a proxy, for whoever helps. The first that applies explains it. */
const EXPLANATIONS = [
  ["sync.certificateRefused", /^TLS handshake/],
  ["sync.pairAgain", /^SSE HTTP 401/],
  ["sync.unreachable", /^Network error|^SSE (?!HTTP)|HTTP 5\d\d/],
] as const;

/** What a failure of the sync means for the shop; empty where its own text tells that. */
export function explainSyncFailure(failure: string | null, host: string): string {
  const [key] = EXPLANATIONS.find(([, pattern]) => pattern.test(failure ?? "")) ?? [];
  return key ? t(key, { host }) : "";
}
