import icon from "./icon.svg";

/** The program's icon: an envelope with a seal that suggests waiting mail. */
export function AppIcon({ size = 40 }: { size?: number }) {
  return (
    <img
      aria-hidden
      alt=""
      src={icon}
      width={size}
      height={size}
      draggable={false}
      className="shrink-0 shadow-raised"
      style={{ borderRadius: size * 0.2237 }}
    />
  );
}
