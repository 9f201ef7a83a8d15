/** The program's icon: an envelope with a seal of mail waiting. */
export function AppIcon({ size = 40 }: { size?: number }) {
  return (
    <svg
      aria-hidden="true"
      focusable="false"
      viewBox="0 0 96 96"
      width={size}
      height={size}
      className="shrink-0 shadow-raised"
      style={{ borderRadius: size * 0.2237 }}
    >
      <rect width="96" height="96" fill="#DCEBFA" />
      <g fill="none" stroke="#1E66A8" strokeWidth="5" strokeLinecap="round" strokeLinejoin="round">
        <rect x="18.5" y="27" width="59" height="44" rx="8" />
        <path d="M21 32.5 43.6 51a7 7 0 0 0 8.8 0L75 32.5" />
      </g>
      <circle cx="76" cy="28" r="8.5" fill="#F5B83D" stroke="#1E66A8" strokeWidth="2" />
    </svg>
  );
}
