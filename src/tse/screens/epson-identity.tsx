/*
 * Lists what the status holds about a printer's TSE: maker, serial number, state, clock, signature
 * counts and certificate. It is display only and takes everything from the status passed in.
 * Maker, certification id and Base64 serial are left out when empty, while most other fields stay
 * and show a substitute text.
 */
import { use } from "react";
import { LocaleContext } from "../../i18n/providers";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { formatBytes } from "../display-texts";
import type { TseStatus } from "../status";
import { TseCertificateBlock } from "./certificate-block";
import { formatIsoDateOnly } from "./registration/tax-registration-data";

/**
 * A state that is not listed here is shown as the TSE reports it, untranslated.
 */
const STATE_KEYS: Record<string, string> = {
  INITIALIZED: "tse.epsonStateInitialized",
  UNINITIALIZED: "tse.epsonStateUninitialized",
};

/**
 * NaN and infinite counts become a dash; others are grouped in the manner of the runtime's default
 * locale.
 */
const formatCount = (count: number) => (Number.isFinite(count) ? count.toLocaleString() : "—");

/** What a printer's TSE tells of itself. */
export function EpsonIdentityDetails({ status }: { status: TseStatus }) {
  const { t } = use(LocaleContext);
  const { createdSignatures, remainingSignatures, tseInitializationState } = status;
  const stateKey = STATE_KEYS[tseInitializationState];
  const maker = [status.brand, status.vendorType].filter(Boolean).join(" · ");
  // Any result other than PASS appears as reported, and an empty one as a dash, so the three parts
  // keep their places.
  const health = [
    status.tseHealth === "PASS" ? t("tse.epsonHealthPass") : status.tseHealth || "—",
    t(status.hasPassedSelfTest ? "tse.epsonSelfTestOk" : "tse.epsonSelfTestPending"),
    t(status.isTSEUnlocked ? "tse.epsonUnlocked" : "tse.epsonLocked"),
  ];
  // Compared with null because 0 is a real count: 0 created and 500 remaining gives "0 / 500", but
  // if either is null a single dash stands for both.
  const hasCounts = createdSignatures !== null && remainingSignatures !== null;
  const signatures = hasCounts ? [createdSignatures, remainingSignatures].map(formatCount).join(" / ") : "—";
  return (
    <>
      {maker !== "" && <ReadOnlyField label={t("tse.epsonBrand")} value={maker} />}
      {status.bsiCertId !== "" && <ReadOnlyField mono label={t("tse.epsonBsiCert")} value={status.bsiCertId} />}
      <ReadOnlyField mono label={t("tse.epsonSerialHex")} value={status.serial || t("common.none")} />
      {status.serialBase64 !== "" && (
        <ReadOnlyField mono label={t("tse.epsonSerialBase64")} value={status.serialBase64} />
      )}
      <ReadOnlyField label={t("tse.epsonInitState")} value={stateKey ? t(stateKey) : tseInitializationState} />
      <ReadOnlyField label={t("tse.epsonHealth")} value={health.join(" · ")} />
      <ReadOnlyField
        label={t("tse.epsonClock")}
        value={t(status.hasValidTime ? "tse.epsonClockValid" : "tse.epsonClockNeedsSync")}
      />
      <ReadOnlyField label={t("tse.epsonCertExpires")} value={formatIsoDateOnly(status.certificateExpirationDate)} />
      <ReadOnlyField label={t("tse.epsonSignatures")} value={signatures} />
      <ReadOnlyField label={t("tse.epsonTarSize")} value={formatBytes(status.tarExportSize)} />
      <TseCertificateBlock
        leafCertificate={status.leafCertificate}
        algorithm={status.algorithm}
        loading={status.polling}
      />
    </>
  );
}
