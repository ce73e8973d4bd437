/*
 * Wraps a scroll view and draws a scrollbar over it that can be dragged. Layout, content size and
 * scroll events fill the state from which the thumb's place is computed at each render. Dragging
 * doesn't move the thumb directly: it scrolls the view, whose scroll event then brings the new
 * offset.
 */
import { type PointerEvent, type ReactNode, useRef, useState } from "react";
import { ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from "react-native";
import { useAppTheme } from "../theme/kit-theme";
import { getScrollbarMetrics } from "./dialog-layout";

export interface DialogScrollProps {
  children: ReactNode;
  style: StyleProp<ViewStyle>;
  contentStyle: StyleProp<ViewStyle>;
}

/** A scrolling body with a scrollbar that stays in sight, which shows at a touch screen that there is more. */
export function DialogScroll({ children, style, contentStyle }: DialogScrollProps) {
  const { colors } = useAppTheme();
  const scrollView = useRef<ScrollView>(null);
  const [layoutHeight, setLayoutHeight] = useState(0);
  const [contentHeight, setContentHeight] = useState(0);
  const [offset, setOffset] = useState(0);
  const [drag, setDrag] = useState<{ pointerY: number; offset: number }>();
  // Undefined until both heights have been measured, and while the content fits; then there is
  // neither a scrollbar nor a tab stop.
  const metrics = getScrollbarMetrics(layoutHeight, contentHeight, offset);

  const startDrag = (event: PointerEvent) => {
    event.preventDefault();
    // The thumb is just 5 wide. With the capture, moves still reach it when the pointer slips off
    // to the side.
    event.currentTarget.setPointerCapture(event.pointerId);
    // Moves are measured from this starting point, not from the previous move, so clamping and
    // rounding don't add up during a drag.
    setDrag({ pointerY: event.clientY, offset });
  };
  const moveDrag = (event: PointerEvent) => {
    // Moves arrive from a pointer that merely hovers as well, and the content may shrink to fit in
    // the middle of a drag.
    if (!drag || !metrics) return;
    // The thumb's free way stands for the whole scroll range. With a track of 400, a thumb of 200
    // and a maxScroll of 412, moving the pointer by 50 scrolls by 50 / 200 * 412 = 103. The
    // minimum of 1 avoids dividing by 0.
    const range = Math.max(1, metrics.trackHeight - metrics.thumbHeight);
    const wanted = drag.offset + ((event.clientY - drag.pointerY) / range) * metrics.maxScroll;
    scrollView.current?.scrollTo({ y: Math.min(metrics.maxScroll, Math.max(0, wanted)), animated: false });
  };
  const endDrag = () => setDrag(undefined);
  // Native's types know another pointer event than the page's.
  const dragHandlers: object = {
    onPointerDown: startDrag,
    onPointerMove: moveDrag,
    onPointerUp: endDrag,
    onPointerCancel: endDrag,
  };

  return (
    <>
      <ScrollView
        ref={scrollView}
        style={style}
        contentContainerStyle={contentStyle}
        keyboardShouldPersistTaps="handled"
        showsVerticalScrollIndicator={false}
        scrollEventThrottle={16}
        onLayout={(event) => setLayoutHeight(event.nativeEvent.layout.height)}
        onContentSizeChange={(_, height) => setContentHeight(height)}
        onScroll={(event) => setOffset(event.nativeEvent.contentOffset.y)}
        // Else only a pointer could scroll a body that is all text.
        {...(metrics && { tabIndex: 0 })}
      >
        {children}
      </ScrollView>
      {metrics && (
        <View
          testID="pos-dialog-scrollbar"
          pointerEvents="box-none"
          style={[styles.track, { backgroundColor: colors.surfaceContainer }]}
        >
          <View
            testID="pos-dialog-scrollbar-thumb"
            style={[
              styles.thumb,
              { top: metrics.thumbTop, height: metrics.thumbHeight },
              { backgroundColor: drag ? colors.primary : colors.outline },
            ]}
            {...dragHandlers}
          />
        </View>
      )}
    </>
  );
}

/**
 * The track's top and bottom of 6 match TRACK_MARGIN_Y in dialog-layout.ts. Without touchAction
 * "none" the browser could take a touch drag for panning and cancel it.
 */
const styles = StyleSheet.create({
  track: { position: "absolute", top: 6, bottom: 6, right: 2, width: 5, borderRadius: 2.5 },
  thumb: { position: "absolute", left: 0, right: 0, borderRadius: 2.5, touchAction: "none" } as ViewStyle,
});
