import { X } from "lucide-react";
import { Component, type ReactNode } from "react";
import { useT } from "../i18n/useT";
import { classes } from "./classes";
import { IconButton } from "./IconButton";

interface BoundaryProps {
  /**
   * After an error, the children are rendered again as soon as this value changes. Pass what they show, e.g. a message
   * or its id.
   */
  resetKey?: unknown;
  /** Adds a close button to the error line, for things that would otherwise stay in the way. */
  onClose?: () => void;
  /** Shows nothing after an error: for things that come and go automatically, such as notices. */
  hidesErrors?: boolean;
  /** Classes of the error line that replaces the children. */
  className?: string;
  children: ReactNode;
}

interface BoundaryState {
  failed: boolean;
  /** The `resetKey` of the last render. */
  resetKey: unknown;
}

/**
 * An error boundary. Wrap it around anything that renders untrusted content, and around each piece that
 * another feature adds to a screen:
 *
 *     <ErrorBoundary resetKey={message}>
 *       <MessageCard message={message} />
 *     </ErrorBoundary>
 *
 * If the children fail to render, a one-line error replaces them, the core is notified, and the rest of the
 * page keeps working. It catches errors in rendering and effects; errors in event handlers and requests don't
 * break a screen.
 */
export class ErrorBoundary extends Component<BoundaryProps, BoundaryState> {
  override state: BoundaryState = { failed: false, resetKey: this.props.resetKey };

  static getDerivedStateFromError(): Partial<BoundaryState> {
    return { failed: true };
  }

  static getDerivedStateFromProps({ resetKey }: BoundaryProps, state: BoundaryState): BoundaryState | null {
    return Object.is(resetKey, state.resetKey) ? null : { failed: false, resetKey };
  }

  override componentDidCatch(error: unknown): void {
    // From here it is handled like any uncaught error.
    reportError(error);
  }

  override render(): ReactNode {
    const { children, hidesErrors, onClose, className } = this.props;
    if (!this.state.failed) return children;
    return hidesErrors ? null : <FaultLine onClose={onClose} className={className} />;
  }
}

function FaultLine({ onClose, className }: Pick<BoundaryProps, "onClose" | "className">) {
  const t = useT();
  return (
    <div role="alert" className={classes("flex items-center gap-2 px-4 py-3 text-sm text-muted", className)}>
      {t("common.notDrawn")}
      {onClose && <IconButton icon={X} size="sm" label={t("common.closeEsc")} onClick={onClose} />}
    </div>
  );
}
