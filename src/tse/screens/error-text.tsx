import { type ErrorTextProps, ErrorText as PlainErrorText } from "../../widgets/error-text";
import { explainTseFailure } from "../failure-texts";

/** Explains the codes of TSEs and printers. */
export function ErrorText(props: Omit<ErrorTextProps, "explanation">) {
  return <PlainErrorText {...props} explanation={explainTseFailure(props.text)} />;
}
