/*
 * Shows the choices for the look of the till: the theme, which UiTheme draws, and the size of the
 * tiles. Picking either one passes through store, which saves first and updates the display only
 * afterwards. A failed save ends in a short message.
 */
import { use, useState } from "react";
import { describeFailure } from "../../i18n/failure-text";
import { LocaleContext } from "../../i18n/providers";
import { getUiSettings, saveUiSettings, TILE_SIZE_PRESETS, type TileSize } from "../../storage/settings/ui";
import { FormHeading } from "../../widgets/form-heading";
import { SegmentedButtons } from "../../widgets/kit";
import { SettingsFormScroll } from "../../widgets/settings-form-scroll";
import { useMessage } from "../../widgets/use-message";
import { UiTheme } from "./ui-theme";

const TILE_SIZES = Object.keys(TILE_SIZE_PRESETS) as TileSize[];

/** In the keys of the catalog. */
const TILE_SIZE_NAMES: Record<TileSize, string> = {
  small: "Small",
  medium: "Medium",
  large: "Large",
  xlarge: "XLarge",
};

/** Every choice is stored at once. */
export function UiSettingsForm() {
  const { t } = use(LocaleContext);
  // Read once when the form mounts; from then on this state follows the saves made here.
  const [tileSize, setTileSize] = useState(() => getUiSettings().tileSize);
  const [showMessage, snackbar] = useMessage();

  // When saving "large" throws while "small" is shown, show isn't run and the buttons stay at
  // "small". The type of fields is taken from saveUiSettings, so the two can't drift apart.
  const store = (fields: Parameters<typeof saveUiSettings>[0], show: () => void) => {
    try {
      saveUiSettings(fields);
      show();
    } catch (error) {
      showMessage(describeFailure(error, t("ui.saveFailed")));
    }
  };

  return (
    <SettingsFormScroll>
      <FormHeading title={t("ui.title")} description={t("ui.description")} />
      <UiTheme store={store} />
      <FormHeading isGroup title={t("ui.tileSize")} description={t(`ui.tileDescription${TILE_SIZE_NAMES[tileSize]}`)} />
      <SegmentedButtons
        accessibilityLabel={t("ui.tileSize")}
        value={tileSize}
        onValueChange={(next) => store({ tileSize: next }, () => setTileSize(next))}
        buttons={TILE_SIZES.map((value) => ({
          value,
          label: t(`ui.tile${TILE_SIZE_NAMES[value]}`),
          testID: `tile-size-${value}`,
        }))}
      />
      {snackbar}
    </SettingsFormScroll>
  );
}
