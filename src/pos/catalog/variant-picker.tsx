/*
 * Shows the variants of a product in a dialog, using the same grid as the catalog, and sizes the
 * dialog to fit their number. A tap goes to onSelect; closing is left to the owner through
 * onDismiss.
 */
import { t } from "../../i18n";
import type { CatalogProductItem } from "../../sales/types";
import type { PosDialogLayoutContext } from "../../widgets/dialog-layout";
import { PosDialog } from "../../widgets/pos-dialog";
import { GAP, OUTER_GAP } from "./catalog-geometry";
import type { CatalogTileItem } from "./catalog-layers";
import { CatalogLevelGrid } from "./catalog-level-grid";

export interface VariantPickerDialogProps {
  visible: boolean;
  parent: CatalogProductItem | null;
  items?: readonly CatalogProductItem[];
  tileSize: number;
  onDismiss: () => void;
  onSelect: (item: CatalogTileItem) => void;
}

const MAX_COLUMNS = 4;
/** The card's padding on both sides. */
const DIALOG_FRAME = 48;

export function VariantPickerDialog(props: VariantPickerDialogProps) {
  const { visible, parent, items = [], tileSize, onDismiss, onSelect } = props;
  // An empty list still counts as one column, which leaves room for the empty text.
  const columns = Math.min(MAX_COLUMNS, Math.max(1, items.length));
  // Three variants with tiles of 114 need 3 * 120 + 36 + 48 = 444. In a narrower window the limit
  // below wins, and the grid fits fewer tiles into a row by its own measuring.
  const width = columns * (tileSize + GAP) + 2 * OUTER_GAP + DIALOG_FRAME;
  const body = (
    <CatalogLevelGrid
      layout="dialog"
      items={items}
      tileSize={tileSize}
      onTilePress={onSelect}
      emptyLabel={t("catalog.noVariantsFound", "No variants found.")}
    />
  );
  return (
    <PosDialog
      visible={visible}
      onDismiss={onDismiss}
      title={parent?.name ?? ""}
      titleIcon="shape-outline"
      testID="dialog-variant-picker"
      maxWidth={({ window }: PosDialogLayoutContext) => Math.min(width, window.width)}
    >
      {body}
    </PosDialog>
  );
}
