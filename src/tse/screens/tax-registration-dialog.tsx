/*
 * Shows the tax registration dialog: entries on one side, a picture of the sheet on the other, and
 * a footer for sharing and printing. A TaxRegistrationDraft holds the entries and does the work,
 * while the register id and the TSE status come in as props. In each render the draft builds the
 * sheet anew from both, so the preview follows the typing. Its `data` goes to the controls and its
 * `bitmap` to the preview, which keeps the two sides in step.
 */
import { use } from "react";
import { Image, StyleSheet, View, type ViewStyle } from "react-native";
import { LocaleContext } from "../../i18n/providers";
import { canSharePictures } from "../../platform/share-png";
import { RECEIPT_BITMAP_WIDTH } from "../../printing/render/raster";
import { useIsPrinterAvailable } from "../../printing/use-printer-available";
import type { PosDialogLayoutContext } from "../../widgets/dialog-layout";
import { Button, useAppTheme } from "../../widgets/kit";
import { PosDialog } from "../../widgets/pos-dialog";
import { buildTwoColumnDialogBodies, PosDialogTwoColumnBody } from "../../widgets/pos-dialog-two-column-body";
import { useStateHolder } from "../../widgets/use-state-holder";
import type { TseTaxRegistrationBitmap } from "./registration/registration-bitmap";
import { TaxRegistrationControls } from "./tax-registration-controls";
import { TaxRegistrationDraft, type TaxRegistrationSubject } from "./tax-registration-draft";

/**
 * The subject's fields, the register id and the TSE status, stay with the caller, so a status that
 * changes while the dialog is open reaches the sheet.
 */
export interface TseTaxRegistrationDialogProps extends TaxRegistrationSubject {
  visible: boolean;
  onDismiss: () => void;
  /** Replaces the look at the printer's settings. */
  printerAvailable?: boolean;
}

/** Every opening starts from fresh entries. */
export function TseTaxRegistrationDialog({ visible, ...props }: TseTaxRegistrationDialogProps) {
  // Leaving OpenDialog out unmounts it and drops the draft in its state. Handing `visible` down
  // instead would keep the old entries.
  return visible ? <OpenDialog {...props} /> : null;
}

function OpenDialog({
  onDismiss,
  printerAvailable,
  cashRegisterId,
  tseStatus,
}: Omit<TseTaxRegistrationDialogProps, "visible">) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  const [draft, state] = useStateHolder(() => new TaxRegistrationDraft());
  const isPrinterConfigured = useIsPrinterAvailable();
  // With `??` an explicit false counts too; `||` would fall through to the configured printer. The
  // hook above is called in either case, as hooks must not be conditional.
  const isPrinterAvailable = printerAvailable ?? isPrinterConfigured;
  const canShare = canSharePictures();
  // Printing and sharing exclude each other: while one runs, both buttons are disabled and the
  // dialog can't be dismissed.
  const isBusy = state.printing || state.sharing;
  // The same object feeds the preview and both actions, so what is shared or printed rests on the
  // id and status on display.
  const subject = { cashRegisterId, tseStatus };
  const { data, bitmap } = draft.buildSheetPayload(subject);

  // Sharing is left out where the platform can't do it, while printing stays in sight but disabled
  // without a printer. In that case, and if sharing is possible, the controls show a hint that
  // points to it.
  const footer = (
    <View style={[styles.footer, { backgroundColor: colors.surfaceContainerLow }]}>
      {canShare && (
        <Button
          mode="outlined"
          icon="share-variant"
          loading={state.sharing}
          disabled={isBusy}
          onPress={() => draft.onShareOrSave(subject)}
          testID="tse-tax-reg-share-btn"
        >
          {t("tse.taxRegShareButton")}
        </Button>
      )}
      <Button
        mode="contained"
        icon="printer"
        loading={state.printing}
        disabled={!isPrinterAvailable || isBusy}
        onPress={() => draft.onPrint(subject, isPrinterAvailable)}
        testID="tse-tax-reg-print-btn"
      >
        {t("tse.taxRegPrintButton")}
      </Button>
    </View>
  );
  // `visible` is constantly true, since this component exists only while the dialog is open.
  return (
    <PosDialog
      visible
      onDismiss={onDismiss}
      dismissable={!isBusy}
      title={t("tse.taxRegTitle")}
      titleIcon="printer"
      testID="dialog-tse-tax-registration"
      maxWidth={({ portrait }) => (portrait ? 480 : 880)}
      {...buildTwoColumnDialogBodies((layout, { vertical }) => (
        <PosDialogTwoColumnBody
          ctx={layout}
          vertical={vertical}
          left={
            <TaxRegistrationControls
              draft={draft}
              state={state}
              data={data}
              showShareHint={!isPrinterAvailable && canShare}
            />
          }
          right={<SheetPreview bitmap={bitmap} layout={layout} />}
          footer={footer}
        />
      ))}
    />
  );
}

/**
 * Upper limits for the preview's width; a narrower bitmap keeps its own size.
 */
const PREVIEW_WIDTH = { portrait: 340, landscape: 380 };

function SheetPreview({ bitmap, layout }: { bitmap: TseTaxRegistrationBitmap; layout: PosDialogLayoutContext }) {
  const { t } = use(LocaleContext);
  const target = layout.portrait ? PREVIEW_WIDTH.portrait : PREVIEW_WIDTH.landscape;
  // Shrinks but never enlarges. In landscape a bitmap 760 wide gets 380 / 760 = 0.5 and is drawn
  // 380 wide, while one of 300 stays at 300. A width of 0 is replaced as the divisor. The height
  // isn't set: it follows from the aspect ratio, also when maxWidth narrows the picture further.
  const scale = Math.min(1, target / (bitmap.width || RECEIPT_BITMAP_WIDTH));
  return (
    <View style={styles.paper} testID="tse-tax-reg-preview">
      <Image
        source={{ uri: bitmap.dataUrl }}
        accessibilityLabel={t("tse.taxRegTitle")}
        resizeMode="contain"
        style={{
          width: Math.round(bitmap.width * scale),
          maxWidth: "100%",
          aspectRatio: bitmap.width / bitmap.height,
        }}
      />
    </View>
  );
}

/**
 * React Native's types don't know "sticky", a web value, so the footer needs the cast by way of
 * unknown.
 */
const styles = StyleSheet.create({
  // In sight beside a sheet that is longer than the window.
  footer: {
    position: "sticky",
    bottom: 0,
    flexDirection: "row",
    flexWrap: "wrap",
    justifyContent: "flex-end",
    gap: 8,
    paddingVertical: 8,
  } as unknown as ViewStyle,
  // White in every theme: it is paper.
  paper: { alignSelf: "center", maxWidth: "100%", padding: 8, borderRadius: 6, backgroundColor: "#FFFFFF" },
});
