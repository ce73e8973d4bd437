/** Everything that screens use of the component kit. No other module outside this folder imports the kit itself. */
export { Divider, Surface, Text } from "react-native-paper";
export * from "../theme/icons";
export * from "../theme/kit-theme";
export * from "./buttons";
export * from "./dialog-actions";
