/*
 * Lets the cashier assign a customer to a receipt, by picking from a searchable list or by typing
 * a number, and also drop the customer or deliver on invoice. While the dialog is open, a state
 * holder keeps the query, the matches and the current rights; typing replaces the first two, and a
 * change of admin state the rights. Each action calls the parent's callback and then closes the
 * dialog.
 */
import { use, useEffect } from "react";
import { StyleSheet, View } from "react-native";
import { StateHolder } from "../base/state-holder";
import { LocaleContext } from "../i18n/providers";
import { listCustomers } from "../sales/catalog/customers";
import type { Customer } from "../sales/types";
import { ArmedHoldTile } from "../tiles/armed-hold-tile";
import { BottomButton, BottomButtonBar } from "../tiles/footer-tiles";
import { canCreateCustomer, canDeliverOnInvoice, onAdminStateChange } from "../widgets/admin-gate";
import { AppTextInput } from "../widgets/app-text-input";
import type { PosDialogLayoutContext } from "../widgets/dialog-layout";
import { Text, useAppTheme } from "../widgets/kit";
import { PosDialog } from "../widgets/pos-dialog";
import { useStateHolder } from "../widgets/use-state-holder";
import { CustomerList } from "./customer-list";

export interface AssignCustomerDialogProps {
  visible: boolean;
  assignedNumber?: string | null;
  onAssign: (number: string) => void;
  onDrop: () => void;
  onDeliverOnInvoice: () => void;
  /**
   * Also called after each of the three actions, so their callbacks need not close the dialog
   * themselves.
   */
  onDismiss: () => void;
}

/**
 * The content is mounted only while visible, so each opening starts with an empty search and a
 * newly read customer list.
 */
export function AssignCustomerDialog({ visible, ...props }: AssignCustomerDialogProps) {
  return visible ? <OpenAssignCustomer {...props} /> : null;
}

/**
 * Both rights are read together, so that the first state and each later refresh fill the same
 * fields.
 */
const readRights = () => ({ canCreate: canCreateCustomer(), canDeliver: canDeliverOnInvoice() });

/**
 * Empty fields are left out before joining: number "17", name "Berg" and first name "Ida" without
 * an email give "17 berg ida". The query is looked for as one piece, so "berg ida" finds this
 * customer.
 */
const searchTextOf = ({ number, name, firstname, email }: Customer): string =>
  [number, name, firstname, email].filter(Boolean).join(" ").toLowerCase();

class CustomerChoice extends StateHolder<{ query: string; matches: Customer[] } & ReturnType<typeof readRights>> {
  /**
   * Runs parallel to `customers`, entry by entry, so that typing does not build the texts again.
   * The order of the two must stay the same.
   */
  private readonly searchTexts: string[];

  constructor(private readonly customers: Customer[]) {
    super({ query: "", matches: customers, ...readRights() });
    this.searchTexts = customers.map(searchTextOf);
  }

  /**
   * An arrow property, so that it can be handed to the input as a bare callback and keep its
   * `this`.
   */
  readonly search = (query: string): void => {
    const wanted = query.trim().toLowerCase();
    // The query is stored as typed, as the input shows it; only the comparison uses the trimmed
    // form. A blank query becomes "", which every text includes, so the whole list comes back.
    this.setState({ query, matches: this.customers.filter((_, index) => this.searchTexts[index]!.includes(wanted)) });
  };

  /**
   * Tells a list without customers from a search without matches, which get different messages.
   */
  get isEmpty(): boolean {
    return this.customers.length === 0;
  }
}

function OpenAssignCustomer(props: Omit<AssignCustomerDialogProps, "visible">) {
  const { onAssign, onDrop, onDeliverOnInvoice, onDismiss } = props;
  const { t } = use(LocaleContext);
  const { colors } = useAppTheme();
  const [choice, { query, matches, canCreate, canDeliver }] = useStateHolder(() => new CustomerChoice(listCustomers()));
  const typedNumber = query.trim();
  // Null, undefined and blanks all end up as "", which means that no customer is assigned and
  // disables dropping and delivering.
  const assignedNumber = (props.assignedNumber ?? "").trim();
  // Rights can change while the dialog is open. Only they are set here, so the search stays as it
  // is.
  useEffect(() => onAdminStateChange(() => choice.setState(readRights())), [choice]);

  // Wraps an action so that the dialog closes after it. The action runs first; if it throws, the
  // dialog stays open.
  const andClose =
    <Args extends unknown[]>(action: (...args: Args) => void) =>
    (...args: Args) => {
      action(...args);
      onDismiss();
    };
  const assign = andClose(onAssign);

  // The button for a typed number needs the right to create customers, while a choice from the
  // list does not. It reads the query from the holder when pressed, not from the last render.
  const renderBody = ({ bodyMaxHeight }: PosDialogLayoutContext) => (
    <View style={[styles.body, { maxHeight: bodyMaxHeight }]}>
      <AppTextInput
        label={t("customer.assignPrompt", "Type a customer number or search")}
        value={query}
        onChangeText={choice.search}
        autoCapitalize="none"
        autoCorrect={false}
        testID="assign-customer-search"
      />
      {matches.length > 0 ? (
        <CustomerList customers={matches} onChoose={assign} />
      ) : (
        <Text variant="bodyLarge" style={[styles.empty, { color: colors.onSurfaceVariant }]}>
          {choice.isEmpty
            ? t("customer.noneSynced", "No customers synced yet.")
            : t("customer.empty", "No customers found.")}
        </Text>
      )}
      <BottomButtonBar>
        <BottomButton
          testID="dialog-assign-customer-typed"
          icon="account-plus"
          // Beside customers that were found, it must not look as if it took the one on top.
          label={
            typedNumber && matches.length > 0
              ? t("customer.assignTyped", 'Assign number "{{number}}"', { number: typedNumber })
              : t("customer.assign", "Assign")
          }
          tone="primary"
          disabled={!canCreate || !typedNumber}
          onPress={() => assign(choice.getState().query.trim())}
        />
        <ArmedHoldTile
          testID="dialog-deliver-invoice"
          icon="file-document-outline"
          idleLabel={t("customer.deliverOnInvoice", "Ausliefern auf Rechnung")}
          armedLabel={t("customer.tapToDeliver", "Tap to deliver")}
          resetKey={assignedNumber}
          disabled={!assignedNumber || !canDeliver}
          onConfirm={andClose(onDeliverOnInvoice)}
        />
        <BottomButton
          testID="dialog-drop-customer"
          icon="account-remove"
          label={t("customer.drop", "Drop")}
          disabled={!assignedNumber}
          onPress={andClose(() => onDrop())}
        />
      </BottomButtonBar>
    </View>
  );
  return (
    <PosDialog
      visible
      onDismiss={onDismiss}
      title={
        assignedNumber ? t("customer.changeTitle", "Change customer") : t("customer.assignTitle", "Assign customer")
      }
      titleIcon="account-circle-outline"
      testID="dialog-assign-customer"
      maxWidth={({ portrait }) => (portrait ? 420 : 640)}
    >
      {renderBody}
    </PosDialog>
  );
}

const styles = StyleSheet.create({
  body: { gap: 12, paddingTop: 4 },
  empty: { textAlign: "center", paddingVertical: 24 },
});
