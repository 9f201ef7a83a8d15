import { type ReactNode, useId } from "react";
import { classes } from "../../ui/classes";

interface Choice<Value extends string> {
  value: Value;
  title: string;
  hint?: ReactNode;
}

interface ChoicesProps<Value extends string> {
  label: string;
  value: Value;
  choices: readonly Choice<Value>[];
  onChange: (value: Value) => void;
  className?: string;
}

/** A set of options, each with a description; exactly one is selected. */
export function RadioCards<Value extends string>({
  label,
  value,
  choices,
  onChange,
  className,
}: ChoicesProps<Value>) {
  const name = useId();
  return (
    <fieldset className="min-w-0">
      <legend className="pb-2 text-sm font-semibold">{label}</legend>
      <div className={classes("grid gap-2", className)}>
        {choices.map((choice) => (
          <label
            key={choice.value}
            className={classes(
              "flex items-start gap-2.5 rounded-lg border px-3 py-2.5 text-sm hover:bg-hover has-focus-visible:outline-2 has-focus-visible:outline-accent",
              choice.value === value ? "border-accent" : "border-line-strong",
            )}
          >
            <input
              type="radio"
              name={name}
              checked={choice.value === value}
              onChange={() => onChange(choice.value)}
              className="mt-0.75 accent-accent focus-visible:outline-none"
            />
            <span className="min-w-0 flex-1">
              <span className="font-medium">{choice.title}</span>
              {choice.hint && <span className="block text-xs text-pretty text-muted">{choice.hint}</span>}
            </span>
          </label>
        ))}
      </div>
    </fieldset>
  );
}
