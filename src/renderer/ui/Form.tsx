import { type ComponentProps, useRef } from "react";
import { showFailure } from "../toasts/showFailure";

interface FormProps extends Omit<ComponentProps<"form">, "onSubmit"> {
  onSubmit: () => unknown;
}

/**
 * A form that is sent once, however often the user presses Enter: until the promise that `onSubmit` returns has settled,
 * it isn't sent again. If that fails, the user learns why.
 */
export function Form({ onSubmit, ...rest }: FormProps) {
  const isSending = useRef(false);
  const send = async () => {
    if (isSending.current) return;
    isSending.current = true;
    try {
      await onSubmit();
    } catch (error) {
      showFailure(error);
    } finally {
      isSending.current = false;
    }
  };
  return (
    // biome-ignore lint/correctness/noRestrictedElements: this is the component that all others use
    <form
      {...rest}
      onSubmit={(event) => {
        event.preventDefault();
        void send();
      }}
    />
  );
}
