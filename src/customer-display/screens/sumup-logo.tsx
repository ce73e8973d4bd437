import "./sumup-logo.css";

/** The mark of the card service, which customers know from its readers. */
export function SumUpLogo({ large = false }: { large?: boolean }) {
  return (
    <div className={large ? "large sumup-logo" : "sumup-logo"}>
      <div className="mark">
        <div className="bar" />
        <div className="bar" />
      </div>
      sumup
    </div>
  );
}
