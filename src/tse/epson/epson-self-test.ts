import { type EpsonEndpoint, EpsonTseError, endpointKey, epsonOperate } from "./epson-requests";

/** It takes up to a minute. */
const SELF_TEST_TIMEOUT_MS = 120_000;

const running = new Map<string, Promise<void>>();

/** The TSE forgets its logins and its clock with it. Whoever asks while one runs waits for that one. */
export function epsonRunSelfTest(endpoint: EpsonEndpoint): Promise<void> {
  const key = endpointKey(endpoint);
  const current = running.get(key);
  if (current) return current;
  console.log("[EpsonTSE] Running the self-test that is due every 25 hours");
  const test = epsonOperate(endpoint, "RunTSESelfTest", {}, SELF_TEST_TIMEOUT_MS)
    .then(() => {})
    .finally(() => running.delete(key));
  running.set(key, test);
  return test;
}

export function needsSelfTest(error: unknown): boolean {
  return error instanceof EpsonTseError && error.tseResult.includes("NEEDS_SELF_TEST");
}

/** A step that a due self-test has kept from beginning is taken after it. */
export async function afterSelfTest<Result>(endpoint: EpsonEndpoint, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step();
  } catch (error) {
    if (!needsSelfTest(error)) throw error;
    await epsonRunSelfTest(endpoint);
    return step();
  }
}
