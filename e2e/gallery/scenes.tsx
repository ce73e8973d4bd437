/*
 * Shows the shared widgets on one page, with two kinds of dialog and a snackbar as layers above
 * them. The scene string decides which layers are open at first; from then on three independent
 * states do, so presses open and close layers without a new scene. The widget page is rendered
 * whichever layer is open. Its language switch writes to the same context from which the dialogs
 * take their texts, so changing it there changes them too.
 */
import { type ReactNode, use, useState } from "react";
import { View } from "react-native";
import { formatMoney } from "../../src/i18n";
import { LocaleContext, ThemeContext } from "../../src/i18n/providers";
import { AppDialog } from "../../src/widgets/app-dialog";
import { AppDialogTitle } from "../../src/widgets/app-dialog-title";
import { AppSnackbar } from "../../src/widgets/app-snackbar";
import { AppTextInput } from "../../src/widgets/app-text-input";
import {
  ActivityIndicator,
  Button,
  Checkbox,
  DialogActions,
  IconButton,
  SegmentedButtons,
  Surface,
  Text,
  useAppTheme,
} from "../../src/widgets/kit";
import { PosAppBarAction } from "../../src/widgets/pos-app-bar-action";
import { PosDialog } from "../../src/widgets/pos-dialog";
import { buildTwoColumnDialogBodies, PosDialogTwoColumnBody } from "../../src/widgets/pos-dialog-two-column-body";
import { ReadOnlyField } from "../../src/widgets/read-only-field";
import { SettingsFormScroll } from "../../src/widgets/settings-form-scroll";
import { Switch } from "../../src/widgets/switch";

/**
 * Gives the dialog a settings handler to call, though a press has no effect on the gallery.
 */
const noop = () => {};

/**
 * The names with an effect are "pos", "short", "app", "stack", "snackbar" and "pos-snackbar".
 * "stack" opens the first PosDialog and the AppDialog together, and "pos-snackbar" shows that
 * PosDialog with the message. Another name that does not end in "snackbar" leaves the bare widget
 * page.
 */
export function Scenes({ scene }: { scene: string }) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // Holds one name at a time, so the two PosDialogs can't be open together; pressing the cog sets
  // "pos" whatever was there before. The scene is only the initial value: a later change of the
  // prop moves none of these three states, and the component must be mounted anew to show another
  // scene.
  const [open, setOpen] = useState(scene);
  // Kept apart from `open` so that the upper dialog can go while the lower one stays. In "stack",
  // dismissing the AppDialog sets this to false, but `open` is still "stack" and the PosDialog
  // remains visible.
  const [isUpperOpen, setUpperOpen] = useState(scene === "app" || scene === "stack");
  // Matching the ending covers both "snackbar" and "pos-snackbar", so the message can be seen with
  // and without a dialog.
  const [hasMessage, setMessage] = useState(scene.endsWith("snackbar"));
  // The empty string matches neither PosDialog's condition, so this one function closes whichever
  // is open. The AppDialog and the snackbar are not touched by it.
  const close = () => setOpen("");
  return (
    <View style={{ flex: 1, backgroundColor: colors.background }}>
      <View style={{ flexDirection: "row", alignItems: "center" }}>
        <PosAppBarAction
          icon="cog"
          accessibilityLabel={t("settings.title")}
          testID="open"
          onPress={() => setOpen("pos")}
        />
        <PosAppBarAction icon="shield-check-outline" color={colors.primary} accessibilityLabel="TSE" />
        <PosAppBarAction icon="printer" color={colors.error} accessibilityLabel={t("settings.sections.printer")} />
      </View>
      <Widgets />
      <PosDialog
        visible={["pos", "pos-snackbar", "stack"].includes(open)}
        onDismiss={close}
        title={t("settings.sections.tse")}
        titleIcon="shield-check"
        onSettingsPress={noop}
        testID="dialog-gallery"
        maxWidth={(context) => (context.portrait ? 400 : 620)}
        {...buildTwoColumnDialogBodies((context, { vertical }) => (
          <PosDialogTwoColumnBody
            testID="columns"
            ctx={context}
            vertical={vertical}
            left={<Values from={0} />}
            right={<Values from={6} />}
          />
        ))}
      />
      <PosDialog
        visible={open === "short"}
        onDismiss={close}
        title={t("about.title")}
        titleIcon="information-outline"
        testID="dialog-short"
        {...buildTwoColumnDialogBodies(() => <AppTextInput label="PIN" autoFocus testID="pin" />)}
      />
      <AppDialog
        visible={isUpperOpen}
        onDismiss={() => setUpperOpen(false)}
        testID="app-dialog"
        style={{ maxWidth: 480 }}
      >
        <AppDialogTitle icon="palette">{t("customSettings.editThemeTitle")}</AppDialogTitle>
        <View style={{ paddingHorizontal: 24, gap: 16 }}>
          <Text>{t("customSettings.editThemeDescription")}</Text>
          <AppTextInput label="Hex" value="#00A070" dirty />
        </View>
        <DialogActions>
          <Button mode="contained">{t("common.save")}</Button>
        </DialogActions>
      </AppDialog>
      <AppSnackbar visible={hasMessage} onDismiss={() => setMessage(false)} duration={600_000}>
        {t("customSettings.uploaded", { name: t("customSettings.customTheme") })}
      </AppSnackbar>
    </View>
  );
}

/**
 * Six read-only fields whose labels count on from `from`: 0 gives "Signatur 0" to "Signatur 5" and
 * 6 gives "Signatur 6" to "Signatur 11", so the dialog's two columns repeat no label. The index
 * can serve as key because the list never changes its order.
 */
function Values({ from }: { from: number }) {
  return (
    <View style={{ gap: 12 }}>
      {[0, 1, 2, 3, 4, 5].map((index) => (
        <ReadOnlyField key={index} label={`Signatur ${from + index}`} value="MEUCIQDkT9vG7pX0 1b2c" mono />
      ))}
    </View>
  );
}

/**
 * Wrapping lets the controls continue on a further line where the window is too narrow for all of
 * them.
 */
function Row({ children }: { children: ReactNode }) {
  return <View style={{ flexDirection: "row", flexWrap: "wrap", alignItems: "center", gap: 12 }}>{children}</View>;
}

/**
 * Sets the controls side by side in their various states, such as disabled, loading, error and
 * dirty. The text inputs have fixed values and no change handler, so what is shown of them comes
 * from the props here.
 */
function Widgets() {
  // The chosen language lives in the context, not here. Scenes reads the same context, so its
  // dialog titles follow a change made with these buttons.
  const { t, locale, setLocale } = use(LocaleContext);
  // The selected segment is the mode the context reports, so it moves only once the context has
  // taken the new one.
  const { themeMode, setThemeMode } = use(ThemeContext);
  // One flag drives four controls: A and C show it, B and D its opposite. At the start A and C are
  // on; pressing B sets the flag to false, which turns A and C off and B and D on.
  const [isOn, setOn] = useState(true);
  return (
    <SettingsFormScroll>
      <Text variant="titleLarge">{t("ui.title")}</Text>
      <SegmentedButtons
        accessibilityLabel={t("ui.theme")}
        value={themeMode}
        onValueChange={setThemeMode}
        buttons={[
          { value: "dark", label: t("ui.themeDark") },
          { value: "gruvbox", label: t("ui.themeGruvbox") },
          { value: "light", label: t("ui.themeLight") },
          { value: "custom", label: t("customSettings.customTheme") },
        ]}
      />
      <SegmentedButtons
        accessibilityLabel={t("baseInfo.language")}
        value={locale}
        onValueChange={setLocale}
        buttons={[
          { value: "de", label: "Deutsch" },
          { value: "en", label: "English" },
        ]}
      />
      <Row>
        <Button mode="contained" icon="content-save">
          {t("common.save")}
        </Button>
        <Button mode="contained-tonal">{t("common.refresh")}</Button>
        <Button mode="outlined" compact icon="download">
          {t("customSettings.downloadCustomButton")}
        </Button>
        <Button>{t("common.cancel")}</Button>
        <Button mode="outlined" disabled>
          {t("common.delete")}
        </Button>
        <Button mode="contained" loading>
          {t("common.loading")}
        </Button>
      </Row>
      <Row>
        <Switch value={isOn} onValueChange={setOn} accessibilityLabel="A" />
        <Switch value={!isOn} onValueChange={() => setOn(!isOn)} accessibilityLabel="B" />
        <Checkbox checked={isOn} onPress={() => setOn(!isOn)} accessibilityLabel="C" />
        <Checkbox checked={!isOn} onPress={() => setOn(!isOn)} accessibilityLabel="D" />
        <IconButton icon="eye" accessibilityLabel="E" />
        <ActivityIndicator accessibilityLabel={t("common.loading")} />
        <Text variant="titleMedium">{formatMoney(-1234.5)}</Text>
      </Row>
      <AppTextInput label={t("baseInfo.company")} value="Blumen Müller" />
      <AppTextInput label={t("baseInfo.city")} value="Köln" dirty supportingText={t("baseInfo.description")} />
      <AppTextInput
        label="PIN"
        value="1234"
        secureTextEntry
        disableAutofill
        right={<IconButton icon="eye" accessibilityLabel="PIN" size={20} />}
      />
      <AppTextInput
        label={t("ui.title")}
        value="12,50"
        suffix="€"
        error
        supportingText={t("customSettings.colorHexInvalid")}
      />
      <AppTextInput label={t("ui.title")} value="abc" disabled />
      <AppTextInput label={t("ui.title")} value={"a\nb"} multiline />
      <Surface style={{ padding: 16, borderRadius: 12 }}>
        <ReadOnlyField label={t("baseInfo.address")} value=" " supportingText="…" />
      </Surface>
    </SettingsFormScroll>
  );
}
