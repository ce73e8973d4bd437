import { createContext, type RefObject } from "react";
import type { View } from "react-native";

/** For the foot of the panel above the goods: it stays in sight while the page is scrolled. */
export const KeptInSight = createContext<RefObject<View | null> | undefined>(undefined);
