import type { LucideIcon } from "lucide-react";
import { type ComponentProps, type ReactNode, useId } from "react";
import { classes } from "./classes";

/** The look of everything that text is typed into. */
export const FIELD_FRAME =
  "rounded-md border border-line-strong bg-raised text-sm text-ink transition-colors focus-within:border-accent focus-within:ring-2 focus-within:ring-accent/25 disabled:opacity-60 has-[input:disabled]:opacity-60 has-[[aria-invalid=true]]:border-danger";

interface FieldText {
  label?: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
}

/** A field with a label above it and a hint or error below it. */
function Field({ id, label, hint, error, children }: FieldText & { id: string; children: ReactNode }) {
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1">
      {label && (
        <label htmlFor={id} className="text-sm font-medium">
          {label}
        </label>
      )}
      {children}
      {(error || hint) && (
        <p
          id={`${id}-help`}
          role={error ? "alert" : undefined}
          className={classes("text-xs", error ? "text-danger" : "text-muted")}
        >
          {error || hint}
        </p>
      )}
    </div>
  );
}

interface TextFieldProps extends ComponentProps<"input">, FieldText {
  icon?: LucideIcon;
  /** Shown inside the field, at its right end. */
  trailing?: ReactNode;
}

export function TextField({
  label,
  hint,
  error,
  icon: Icon,
  trailing,
  className,
  id,
  ...rest
}: TextFieldProps) {
  const ownId = useId();
  const fieldId = id ?? ownId;
  return (
    <Field id={fieldId} label={label} hint={hint} error={error}>
      <div className={classes("flex h-9 items-center gap-2 px-2.5", FIELD_FRAME, className)}>
        {Icon && <Icon aria-hidden className="size-4 shrink-0 text-faint" />}
        <input
          id={fieldId}
          // A field without a label, here or elsewhere, is named by its placeholder.
          aria-label={label || id ? undefined : rest.placeholder}
          aria-invalid={error ? true : undefined}
          aria-describedby={error || hint ? `${fieldId}-help` : undefined}
          className={classes(
            "h-full min-w-0 flex-1 bg-transparent focus-visible:outline-none",
            // Reaches over the icon and the frame's padding, so that a click there goes into the text too.
            Icon ? "-ml-8.5 pl-8.5" : "-ml-2.5 pl-2.5",
          )}
          {...rest}
        />
        {trailing}
      </div>
    </Field>
  );
}

interface TextAreaProps extends Omit<ComponentProps<"textarea">, "id">, Pick<FieldText, "label" | "hint"> {}

export function TextArea({ label, hint, className, ...rest }: TextAreaProps) {
  const id = useId();
  return (
    <Field id={id} label={label} hint={hint}>
      <textarea
        id={id}
        aria-label={label ? undefined : rest.placeholder}
        aria-describedby={hint ? `${id}-help` : undefined}
        className={classes(
          "min-h-20 resize-none px-2.5 py-2 focus-visible:outline-none",
          FIELD_FRAME,
          className,
        )}
        {...rest}
      />
    </Field>
  );
}
