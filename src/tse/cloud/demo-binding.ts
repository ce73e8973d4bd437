import { getDeployment } from "../../platform/deployment";
import { getTseSettings, saveTseSettings } from "../../storage/settings/tse";
import { pairWithTseServer } from "./cloud-binding";

/** Binds a till whose TSE was never set up to the one that a demo installation names. Answers whether it did. */
export async function bindDemoTse(): Promise<boolean> {
  const { demoTseServerHost: serverHost, demoTseServerPort: serverPort, demoTseBindPin: bindPin } = getDeployment();
  const isUntouched = () => {
    const { serverHost: storedHost, cashRegisterId, tseMode } = getTseSettings();
    return !storedHost && !cashRegisterId && !tseMode;
  };
  if (!serverHost || !isUntouched()) return false;
  const cashRegisterId = `DEMO-${crypto.randomUUID().slice(0, 8).toUpperCase()}`;
  const binding = { serverHost, serverPort, bindPin, cashRegisterId };
  const { authToken } = await pairWithTseServer(binding);
  if (!isUntouched()) return false;
  saveTseSettings({ ...binding, authToken });
  return true;
}
