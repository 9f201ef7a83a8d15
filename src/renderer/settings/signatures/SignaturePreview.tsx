import "./signatures.css";
import { useMemo } from "react";
import { sanitizeSignatureHtml } from "../../compose/signature/signatureHtml";
import { classes } from "../../ui/classes";

interface SignaturePreviewProps {
  html: string;
  /** Shows the signature as it looks in programs that invert colours in dark mode. */
  inverted?: boolean;
  className?: string;
}

/** A read-only preview of a signature. */
export function SignaturePreview({ html, inverted, className }: SignaturePreviewProps) {
  const clean = useMemo(() => ({ __html: sanitizeSignatureHtml(html) }), [html]);
  return (
    <div
      inert
      data-inverted={inverted || undefined}
      className={classes("signature-paper overflow-hidden", className)}
      // biome-ignore lint/security/noDangerouslySetInnerHtml: a signature is HTML, and this one is sanitised
      dangerouslySetInnerHTML={clean}
    />
  );
}
