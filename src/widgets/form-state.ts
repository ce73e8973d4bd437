import { createListenerSet } from "../base/listeners";
import { StateHolder } from "../base/state-holder";
import { t } from "../i18n";

const refusals = createListenerSet<void>();
/** Called when an action found a wrong entry. */
export const onFormRefused = refusals.add;

/** What every settings form with a Save button knows of its text fields. */
export interface FormState<Name extends string> {
  /** As they stand in the fields. */
  entries: Record<Name, string>;
  /** As they are stored: a field that differs is marked. */
  saved: Record<Name, string>;
  /** Texts in the user's language; empty where nothing is wrong. */
  entryErrors: Partial<Record<Name, string>>;
  /** A short message; empty: none. */
  snackbar: string;
}

type FlagOf<State> = { [Field in keyof State]: State[Field] extends boolean ? Field : never }[keyof State];

/** A settings form without its looks. The form's own fields and actions come with the subclass. */
export class FormEditor<Name extends string, State extends FormState<Name>> extends StateHolder<State> {
  readonly dismissSnackbar = (): void => this.change({ snackbar: "" });

  readonly changeEntry = (name: Name, text: string): void => {
    const { entries, entryErrors } = this.getState();
    this.change({ entries: { ...entries, [name]: text }, entryErrors: { ...entryErrors, [name]: "" } });
    this.clearFormError();
  };

  /** For a form with an error of its own beside those of its fields: it ends when anything is typed. */
  protected clearFormError(): void {}

  /** For what has just been stored; fields that the save didn't touch keep what is being typed into them. */
  protected takeStored(stored: Partial<Record<Name, string>>): void {
    const { entries, saved } = this.getState();
    this.change({ entries: { ...entries, ...stored }, saved: { ...saved, ...stored } });
  }

  /** Takes each entry's message key, or false where the entry is right. */
  protected check(messageKeys: { [Field in Name]?: string | false }): boolean {
    const checked = Object.entries<string | false | undefined>(messageKeys).map(([name, key]) => [
      name,
      key ? t(key) : "",
    ]);
    this.change({ entryErrors: { ...this.getState().entryErrors, ...Object.fromEntries(checked) } });
    const isRight = Object.values(messageKeys).every((key) => !key);
    if (!isRight) refusals.notify();
    return isRight;
  }

  /** A second press while the flag is set does nothing. */
  protected async run(
    flag: FlagOf<State>,
    work: () => Promise<unknown>,
    onFailure: (error: unknown) => void,
  ): Promise<void> {
    if (this.getState()[flag]) return;
    // The outcome may be the same message again, which then gets its full time.
    this.setState({ [flag]: true, snackbar: "" } as Partial<State>);
    try {
      await work();
    } catch (error) {
      onFailure(error);
    } finally {
      this.setState({ [flag]: false } as Partial<State>);
    }
  }

  private change(fields: Partial<FormState<Name>>): void {
    this.setState(fields as Partial<State>);
  }
}

export function isValidPort(text: string): boolean {
  return /^\d+$/.test(text.trim()) && Number(text) >= 1 && Number(text) <= 65535;
}

/** Anything beyond a name would change which address the till calls, and with which token. */
export function isValidHost(text: string): boolean {
  return !/[\s/\\?#@]/.test(text.trim());
}
