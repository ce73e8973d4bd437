/*
 * Shows the TSE's certificate as a card with a title, the details that are known and, on request,
 * the PEM text. The raw certificate goes through describeLeafCertificate on every render, and the
 * kind it finds decides between the card and a plain field. Only whether the PEM is open is kept
 * as state here.
 */
import { use, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { Button, Text, useAppTheme } from "../../widgets/kit";
import { ReadOnlyField } from "../../widgets/read-only-field";
import { describeLeafCertificate, type LeafCertificateDescription } from "../certificate";

export interface TseCertificateBlockProps {
  leafCertificate: string;
  algorithm: string;
  loading?: boolean;
}

type Translate = (key: string, params?: Record<string, unknown>) => string;

/**
 * Each entry is either a translated line or a falsy value left by its condition, and the filter at
 * the end drops the latter together with empty strings. So a certificate of which little is known
 * gives a shorter list, not blank lines. The caller uses the lines as React keys, so they have to
 * differ from one another.
 */
function listDetails(t: Translate, certificate: LeafCertificateDescription): string[] {
  const { title, organization, serialNumber, issuer, algorithm, validFrom, validTo } = certificate;
  const { kind, byteLength, chainLength } = certificate;
  // With only one of the two dates the arrow is left out and that date stands alone.
  const validity = [validFrom, validTo].filter(Boolean).join(" → ");
  const size = { count: byteLength, certs: chainLength };
  return [
    organization && organization !== title && t("tse.certOrganization", { organization }),
    serialNumber && t("tse.certModuleId", { id: serialNumber }),
    issuer && t("tse.certIssuer", { issuer }),
    algorithm && t("tse.algorithm", { algorithm }),
    validity && t("tse.valid", { validity }),
    kind === "x509" && byteLength > 0 && t(chainLength > 1 ? "tse.bytesDerChain" : "tse.bytesDer", size),
  ].filter((line) => typeof line === "string" && line !== "") as string[];
}

export function TseCertificateBlock({ leafCertificate, algorithm, loading = false }: TseCertificateBlockProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // Has to stay above the early returns, as React needs the same hooks in the same order on every
  // render.
  const [isPemShown, setIsPemShown] = useState(false);
  // A certificate that is already known stays visible while the status is fetched again; the
  // loading text is only for when there is nothing to show yet.
  if (loading && !leafCertificate) return <ReadOnlyField label={t("tse.certificate")} value={t("common.loading")} />;

  const certificate = describeLeafCertificate(leafCertificate, { algorithm });
  // Here the title serves as the whole message, as there are no details to list.
  if (certificate.kind === "empty") return <ReadOnlyField label={t("tse.certificate")} value={certificate.title} />;
  return (
    <View style={styles.block}>
      <Text variant="labelLarge" style={{ color: colors.onSurfaceVariant }}>
        {t("tse.certificate")}
      </Text>
      <View style={[styles.card, { borderColor: colors.outlineVariant }]}>
        <Text variant="bodyLarge" selectable style={styles.breakable}>
          {certificate.title}
        </Text>
        {listDetails(t, certificate).map((line) => (
          <Text
            key={line}
            variant="bodySmall"
            selectable
            style={[styles.breakable, { color: colors.onSurfaceVariant }]}
          >
            {line}
          </Text>
        ))}
        {certificate.pem !== "" && (
          <Button compact onPress={() => setIsPemShown(!isPemShown)} style={styles.toggle}>
            {t(isPemShown ? "tse.hidePem" : "tse.showPem")}
          </Button>
        )}
        {isPemShown && certificate.pem !== "" && (
          <ScrollView
            // Else only a pointer could scroll it.
            {...{ tabIndex: 0 }}
            role="region"
            aria-label={t("tse.certificate")}
            style={[styles.pem, { borderColor: colors.outline }]}
          >
            <Text variant="bodySmall" selectable style={styles.pemText}>
              {certificate.pem}
            </Text>
          </ScrollView>
        )}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  block: { gap: 4 },
  card: { gap: 2, padding: 12, borderWidth: 1, borderRadius: 8 },
  breakable: { overflowWrap: "anywhere" } as object,
  toggle: { alignSelf: "flex-start" },
  pem: { maxHeight: 160, padding: 8, borderWidth: 1, borderRadius: 4 },
  pemText: { fontFamily: "monospace", fontSize: 11, overflowWrap: "anywhere" } as object,
});
