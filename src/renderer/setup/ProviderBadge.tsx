import { classes } from "../ui/classes";
import { presentationOf } from "./providerPresentation";

export function ProviderBadge({ id }: { id: string }) {
  const { letter, className } = presentationOf(id).badge;
  return (
    <span
      aria-hidden
      className={classes("grid size-9 shrink-0 place-items-center rounded-lg text-base font-bold", className)}
    >
      {letter}
    </span>
  );
}
