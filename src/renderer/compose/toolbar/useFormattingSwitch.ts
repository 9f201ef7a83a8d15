import { useState } from "react";
import { useStore } from "../../store/store";

/** Whether the formatting bar is shown, which the next compose window remembers. */
export function useFormattingSwitch() {
  const settings = useStore((state) => state.settings);
  const [showFormatting, setShow] = useState(settings?.compose.showFormatting !== false);
  const toggleFormatting = () => {
    setShow(!showFormatting);
    if (!settings) return;
    const compose = { ...settings.compose, showFormatting: !showFormatting };
    useStore
      .getState()
      .setSettings({ compose })
      .catch(() => {});
  };
  return { showFormatting, toggleFormatting };
}
