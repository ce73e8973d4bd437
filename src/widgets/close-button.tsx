/*
 * A button with the translated Close label, whose test ID is "dialog-close" unless the caller
 * passes another.
 */
import { use } from "react";
import { LocaleContext } from "../i18n/providers";
import { Button, type ButtonProps } from "./kit";

export function CloseButton({ testID = "dialog-close", ...rest }: Omit<ButtonProps, "children">) {
  const { t } = use(LocaleContext);
  return (
    <Button {...rest} testID={testID}>
      {t("common.close", "Close")}
    </Button>
  );
}
