/*
 * Draws the entries of a PagedList as rows and asks it for more, in one of two ways. In a list
 * that scrolls by itself, nearing the end calls loadMore and a spinner stands below the rows while
 * more exist; when the whole page scrolls, a button calls it instead. PagedList ignores loadMore
 * while a further page is on its way, so repeated calls do no harm.
 */
import { type ReactNode, use, useSyncExternalStore } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { VirtualRows } from "../tiles/virtual-rows";
import { ActivityIndicator, Button, Text, useAppTheme } from "../widgets/kit";
import type { PagedList } from "./paged-list";

export interface PagedRowsProps<Item extends { id: unknown }> {
  pages: PagedList<Item>;
  rowHeight: number;
  renderRow: (item: Item) => ReactNode;
  /** The whole page scrolls: more comes on request, or its end would never be reached. */
  documentScroll: boolean;
  emptyText?: string;
}

export function PagedRows<Item extends { id: unknown }>(props: PagedRowsProps<Item>) {
  // What is left over, rowHeight and renderRow, goes to VirtualRows unchanged.
  const { pages, documentScroll, emptyText, ...rows } = props;
  const { t } = use(LocaleContext);
  // Both functions are handed over bare, so they have to work without being called on the list.
  const { items, hasMore, place } = useSyncExternalStore(pages.subscribe, pages.getState);
  const content = (
    <>
      <VirtualRows items={items} place={place} onEndNear={documentScroll ? undefined : pages.loadMore} {...rows} />
      {items.length === 0 && emptyText ? <EmptyText text={emptyText} /> : null}
      {hasMore &&
        (documentScroll ? (
          <Button onPress={pages.loadMore}>{t("common.loadMore", "Load more")}</Button>
        ) : (
          <View style={styles.busy}>
            <ActivityIndicator accessibilityLabel={t("common.loading", "Loading")} />
          </View>
        ))}
    </>
  );
  if (documentScroll) return content;
  return (
    <ScrollView style={styles.list} keyboardShouldPersistTaps="handled">
      {content}
    </ScrollView>
  );
}

export function EmptyText({ text }: { text: string }) {
  const { colors } = useAppTheme();
  return (
    <Text variant="bodyLarge" style={[styles.empty, { color: colors.onSurfaceVariant }]}>
      {text}
    </Text>
  );
}

const styles = StyleSheet.create({
  list: { flex: 1 },
  busy: { paddingVertical: 16, alignItems: "center" },
  empty: { textAlign: "center", paddingVertical: 24 },
});
