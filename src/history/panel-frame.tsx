import { type ReactNode, use, useEffect } from "react";
import { ScrollView, StyleSheet, View } from "react-native";
import { LocaleContext } from "../i18n/providers";
import { BottomButton, BottomButtonBar } from "../pos/tiles/footer-tiles";
import type { BindPanelAction } from "../pos/tiles/panel-actions";
import { Text } from "../shell/widgets/kit";
import { NotSetUp } from "../shell/widgets/not-set-up";

export interface SidePanelProps {
  /** The whole page scrolls. */
  documentScroll: boolean;
  onClose: () => void;
  onBindBack: BindPanelAction;
}

export interface PanelFrameProps extends SidePanelProps {
  title: string;
  testID: string;
  /** Without any, the panel says that it is not set up. */
  children?: ReactNode;
  /** Beside the Close tile. */
  actions?: ReactNode;
}

/** A panel beside the catalog. While it is open, a press on the dimmed catalog goes back. */
export function PanelFrame({ title, testID, children, actions, ...panel }: PanelFrameProps) {
  const { documentScroll, onClose, onBindBack } = panel;
  const { t } = use(LocaleContext);
  useEffect(() => {
    onBindBack(onClose, onClose);
    return () => onBindBack(null, onClose);
  }, [onBindBack, onClose]);
  const content = (
    <>
      <Text variant="titleMedium">{title}</Text>
      {children ?? <NotSetUp />}
    </>
  );
  return (
    <View testID={testID} style={!documentScroll && styles.panel}>
      {documentScroll ? (
        <View style={styles.content}>{content}</View>
      ) : (
        <ScrollView style={styles.panel} contentContainerStyle={styles.content}>
          {content}
        </ScrollView>
      )}
      <BottomButtonBar style={styles.bar}>
        {actions}
        <BottomButton icon="close" label={t("common.close", "Close")} onPress={onClose} testID={`${testID}-close`} />
      </BottomButtonBar>
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { flex: 1, minHeight: 0 },
  content: { padding: 16, gap: 8 },
  bar: { padding: 8 },
});
