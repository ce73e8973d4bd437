import type { CSSProperties } from "react";

export interface FigureProps {
  text: string;
  className?: string;
  testID?: string;
}

/** An amount as large as its place allows, also when it is a long one. */
export function Figure({ text, className = "", testID }: FigureProps) {
  return (
    <div className={`figure ${className}`}>
      <span data-testid={testID} style={{ "--characters": text.length } as CSSProperties}>
        {text}
      </span>
    </div>
  );
}
