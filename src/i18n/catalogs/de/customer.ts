/**
 * German texts for assigning a customer to a sale and for delivering on invoice. The {{number}}
 * token stands in both assignTyped and assignedTo, and a translation must keep it in each.
 */
export const customer = {
  unknown: "Unbekannt",
  assignTitle: "Kunde zuordnen",
  changeTitle: "Kunde ändern",
  assignPrompt: "Kundennummer eingeben oder suchen",
  assign: "Kunde zuordnen",
  assignTyped: "Nummer „{{number}}“ zuweisen",
  deliverOnInvoice: "Ausliefern auf Rechnung",
  tapToDeliver: "Tippen zum Ausliefern",
  drop: "Entfernen",
  assignedTo: "Kunde {{number}}",
  noneSynced: "Noch keine Kunden synchronisiert.",
  empty: "Keine Kunden gefunden.",
};
