/**
 * English texts for assigning a customer and delivering on invoice. assignTyped stands in single
 * quotes because its text contains double quotes around {{number}}.
 */
export const customer = {
  unknown: "Unknown",
  assignTitle: "Assign customer",
  changeTitle: "Change customer",
  assignPrompt: "Type a customer number or search",
  assign: "Assign customer",
  assignTyped: 'Assign number "{{number}}"',
  deliverOnInvoice: "Deliver on invoice",
  tapToDeliver: "Tap to deliver",
  drop: "Drop",
  assignedTo: "Customer {{number}}",
  noneSynced: "No customers synced yet.",
  empty: "No customers found.",
};
