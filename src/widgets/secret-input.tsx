/*
 * Adds a show-and-hide button to the app's text input; each mount starts masked.
 */
import { use, useState } from "react";
import { LocaleContext } from "../i18n/providers";
import { AppTextInput, type AppTextInputProps } from "./app-text-input";
import { IconButton } from "./kit";

export interface SecretInputProps extends Omit<AppTextInputProps, "secureTextEntry" | "right" | "suffix"> {
  /**
   * Required, because the button's spoken label names the field with it.
   */
  label: string;
  toggleTestID?: string;
}

/** A masked field whose eye shows the text in clear. */
export function SecretInput({ toggleTestID, ...input }: SecretInputProps) {
  const { t } = use(LocaleContext);
  const [isShown, setIsShown] = useState(false);
  // The order matters: a caller may override `disableAutofill`, which stands before the spread,
  // but not the masking or the button after it.
  return (
    <AppTextInput
      disableAutofill
      {...input}
      secureTextEntry={!isShown}
      right={
        <IconButton
          icon={isShown ? "eye-off" : "eye"}
          size={20}
          accessibilityLabel={t(isShown ? "common.hideEntry" : "common.showEntry", { name: input.label })}
          onPress={() => setIsShown(!isShown)}
          testID={toggleTestID}
        />
      }
    />
  );
}
