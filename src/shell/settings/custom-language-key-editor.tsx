/*
 * Lists the keys of the English catalog with the custom text or, where there is none, the English
 * one, and lets the user override or remove single texts. The catalog belongs to the parent: an
 * edit builds the next catalog from the current one, passes it up and shows on the rows once the
 * parent hands it back. Two optional paths in state decide which dialog is open, and both dialogs
 * end in `change`. Rows have a fixed height, from which the list works out the part to draw.
 */
import { memo, type ReactNode, use, useRef, useState } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import type { TranslationCatalog } from "../../i18n/catalogs";
import {
  BUILT_IN_LANGUAGE_CATALOGS,
  collectCatalogKeys,
  deleteByPath,
  getByPath,
  setByPath,
} from "../../i18n/custom-files";
import { describeFailure } from "../../i18n/failure-text";
import { LocaleContext } from "../../i18n/providers";
import { useVisibleRows } from "../../tiles/use-visible-rows";
import { AppDialog } from "../../widgets/app-dialog";
import { AppDialogTitle } from "../../widgets/app-dialog-title";
import { Button, DialogActions, IconButton, Text, useAppTheme } from "../../widgets/kit";
import { useMessage } from "../../widgets/use-message";
import { KeyValueDialog } from "./custom-key-value-dialog";

const ENGLISH = BUILT_IN_LANGUAGE_CATALOGS.en;
/**
 * Worked out once at load from English alone. A key that exists only in a custom catalog gets no
 * row.
 */
const KEY_PATHS = collectCatalogKeys(ENGLISH);
/**
 * The hook, the height and padding of the list, and the row style all depend on this value. A row
 * of another height would no longer lie where the scroll position expects it.
 */
const ROW_HEIGHT = 80;

export interface CustomLanguageKeyEditorProps {
  /**
   * Holds overrides and may be empty; a path it lacks falls back to English.
   */
  catalog: TranslationCatalog;
  /** Stores the whole new catalog, or throws. */
  onCatalogChange: (catalog: TranslationCatalog) => void;
  /** Scrolls with the list. */
  header: ReactNode;
}

/** Every text of the till, of which only those in sight are drawn. */
export function CustomLanguageKeyEditor({ catalog, onCatalogChange, header }: CustomLanguageKeyEditorProps) {
  const { t } = use(LocaleContext);
  // The path whose text is being edited. Its dialog starts with the custom text, else the English
  // one, else an empty string.
  const [editedPath, setEditedPath] = useState<string>();
  const [deletedPath, setDeletedPath] = useState<string>();
  const [showMessage, snackbar] = useMessage();
  const rows = useRef<View & HTMLElement>(null);
  // `end` is exclusive. With 1000 keys, `first` 10 and `end` 20, rows 10 to 19 are drawn below a
  // padding of 800, inside a view that stays 80,000 high, so the scroll range doesn't change with
  // the rows drawn.
  const { first, end } = useVisibleRows(rows, { rowCount: KEY_PATHS.length, rowHeight: ROW_HEIGHT, place: "keys" });

  // Closing waits for the parent to accept the catalog. If it throws, the dialog stays open, so a
  // typed text isn't lost and the user can try again. Either dialog may have called this, so both
  // paths are cleared.
  const change = (next: TranslationCatalog, key: string, messageKey: string) => {
    try {
      onCatalogChange(next);
    } catch (error) {
      showMessage(describeFailure(error, t("customSettings.actionFailed")));
      return;
    }
    setEditedPath(undefined);
    setDeletedPath(undefined);
    showMessage(t(messageKey, { key }));
  };

  return (
    <>
      <ScrollView testID="custom-language-keys" style={styles.list}>
        {header}
        <View ref={rows} style={{ height: KEY_PATHS.length * ROW_HEIGHT, paddingTop: first * ROW_HEIGHT }}>
          {KEY_PATHS.slice(first, end).map((path) => (
            <KeyRow
              key={path}
              path={path}
              customText={getByPath(catalog, path)}
              onEdit={setEditedPath}
              onDelete={setDeletedPath}
            />
          ))}
        </View>
      </ScrollView>
      {editedPath !== undefined && (
        <KeyValueDialog
          key={editedPath}
          path={editedPath}
          value={getByPath(catalog, editedPath) ?? getByPath(ENGLISH, editedPath) ?? ""}
          englishValue={getByPath(ENGLISH, editedPath)}
          onSave={(path, text) => change(setByPath(catalog, path, text), path, "customSettings.updatedKey")}
          onCancel={() => setEditedPath(undefined)}
        />
      )}
      {deletedPath !== undefined && (
        <DeleteDialog
          path={deletedPath}
          onDelete={() => change(deleteByPath(catalog, deletedPath), deletedPath, "customSettings.deletedKey")}
          onCancel={() => setDeletedPath(undefined)}
        />
      )}
      {snackbar}
    </>
  );
}

interface KeyRowProps {
  path: string;
  /**
   * Undefined means no override.
   */
  customText: string | undefined;
  onEdit: (path: string) => void;
  onDelete: (path: string) => void;
}

/**
 * The callbacks passed in are state setters, which keep their identity, and the other props are
 * strings. After an edit, `memo` can therefore skip the rows whose text is unchanged; a new theme
 * or locale still redraws them.
 */
const KeyRow = memo(function KeyRow({ path, customText, onEdit, onDelete }: KeyRowProps) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  // An empty string counts as an override: the row shows it empty, with the mark and the delete
  // button, instead of the English text.
  const isOverridden = customText !== undefined;
  return (
    <View style={[styles.row, { borderBottomColor: colors.outlineVariant }]}>
      <View style={styles.texts}>
        <Text
          variant="labelSmall"
          numberOfLines={1}
          style={{ color: isOverridden ? colors.primary : colors.onSurfaceVariant }}
        >
          {isOverridden ? `• ${path}` : path}
        </Text>
        <Text variant="bodyMedium" numberOfLines={2}>
          {customText ?? getByPath(ENGLISH, path)}
        </Text>
      </View>
      <IconButton
        icon="pencil-outline"
        accessibilityLabel={`${t("customSettings.editKey")}: ${path}`}
        onPress={() => onEdit(path)}
      />
      {isOverridden && (
        <IconButton
          icon="delete-outline"
          iconColor={colors.error}
          accessibilityLabel={`${t("customSettings.deleteKey")}: ${path}`}
          onPress={() => onDelete(path)}
        />
      )}
    </View>
  );
});

/**
 * Only asks. Removal and its error handling happen in the parent's `change`, which also closes
 * this dialog on success.
 */
function DeleteDialog({ path, onDelete, onCancel }: { path: string; onDelete: () => void; onCancel: () => void }) {
  const { colors } = useAppTheme();
  const { t } = use(LocaleContext);
  return (
    <AppDialog visible showClose={false} onDismiss={onCancel} style={styles.confirmation}>
      <AppDialogTitle>{t("customSettings.deleteKeyTitle")}</AppDialogTitle>
      <Text style={styles.question}>{t("customSettings.deleteKeyDescription", { key: path })}</Text>
      <DialogActions>
        <Button onPress={onCancel}>{t("common.cancel")}</Button>
        <Button mode="contained" buttonColor={colors.error} textColor={colors.onError} onPress={onDelete}>
          {t("customSettings.deleteKey")}
        </Button>
      </DialogActions>
    </AppDialog>
  );
}

const styles = StyleSheet.create({
  // As high as the dialog has room for.
  list: { flexGrow: 0, flexShrink: 1, flexBasis: 720, minHeight: 120, paddingHorizontal: 24 },
  row: {
    height: ROW_HEIGHT,
    flexDirection: "row",
    alignItems: "center",
    borderBottomWidth: StyleSheet.hairlineWidth,
    overflow: "hidden",
  },
  texts: { flex: 1, minWidth: 0, gap: 2 },
  confirmation: { maxWidth: 480 },
  question: { marginHorizontal: 24 },
});
