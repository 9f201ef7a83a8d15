import type { ReactNode } from "react";
import "./mascot.css";

type PeekPose = "waving" | "reading" | "celebrating" | "sleeping";

const LINE = {
  fill: "none",
  stroke: "var(--peek-line)",
  strokeWidth: 1.8,
  strokeLinecap: "round",
  strokeLinejoin: "round",
} as const;

function Eyes({ y = 33 }: { y?: number }) {
  return (
    <>
      {[25, 39].map((x) => (
        <g key={x}>
          <circle cx={x} cy={y} r="2.7" fill="var(--peek-line)" />
          <circle cx={x + 0.9} cy={y - 1} r="0.9" fill="var(--peek-shine)" />
        </g>
      ))}
    </>
  );
}

function Arm({ d, className }: { d: string; className?: string }) {
  return (
    <path
      d={d}
      className={className}
      fill="none"
      stroke="var(--peek-body)"
      strokeWidth="6"
      strokeLinecap="round"
    />
  );
}

function Confetti() {
  const strips: [number, number, number, string][] = [
    [12, 15, -30, "a"],
    [20, 7, 20, "b"],
    [28, 12, 70, "c"],
    [38, 6, -15, "a"],
    [46, 11, 35, "c"],
    [53, 18, -50, "b"],
  ];
  const dots: [number, number, string][] = [
    [15, 9, "c"],
    [25, 4, "a"],
    [43, 4, "b"],
    [52, 10, "a"],
  ];
  return (
    <>
      {strips.map(([x, y, turn, colour]) => (
        <rect
          key={x}
          x={x - 2}
          y={y - 0.8}
          width="4"
          height="1.7"
          rx="0.6"
          fill={`var(--peek-confetti-${colour})`}
          transform={`rotate(${turn} ${x} ${y})`}
        />
      ))}
      {dots.map(([x, y, colour]) => (
        <circle key={x} cx={x} cy={y} r="1.1" fill={`var(--peek-confetti-${colour})`} />
      ))}
    </>
  );
}

const ARMS: Record<PeekPose, ReactNode> = {
  waving: (
    <>
      <Arm d="M12 42Q7 46 8 51" />
      <Arm d="M52 42Q58 37 57 29" className="peek-wave" />
    </>
  ),
  reading: null,
  celebrating: (
    <>
      <Arm d="M12 42Q6 37 7 29" />
      <Arm d="M52 42Q58 37 57 29" />
    </>
  ),
  sleeping: (
    <>
      <Arm d="M12 43Q7 47 8 52" />
      <Arm d="M52 43Q57 47 56 52" />
    </>
  ),
};

const FACE: Record<PeekPose, ReactNode> = {
  waving: (
    <>
      <Eyes />
      <path d="M28 38.5q4 3.6 8 0" {...LINE} />
      <path
        d="M60.5 22.5q1.8 2.4 1.6 5.4M57.8 19.8q-1.6-1.4-3.6-1.6"
        fill="none"
        stroke="var(--peek-motion)"
        strokeWidth="1.6"
        strokeLinecap="round"
      />
    </>
  ),
  reading: (
    <>
      <Eyes y={34.5} />
      <path d="M29.5 39q2.5 2 5 0" {...LINE} />
      <g transform="rotate(-5 32 49)">
        <rect x="20" y="42.5" width="24" height="15" rx="2" fill="var(--peek-card)" />
        <path d="M21 44l9.6 7a2.4 2.4 0 0 0 2.8 0l9.6-7" {...LINE} strokeWidth={1.2} />
        <circle cx="32" cy="52" r="2.5" fill="var(--peek-seal)" />
      </g>
      <Arm d="M17.5 51.5l2.5-.6" />
      <Arm d="M44.5 49.6l2.2.4" />
    </>
  ),
  celebrating: (
    <>
      <path d="M21.8 34q3.2-4.2 6.4 0M35.8 34q3.2-4.2 6.4 0" {...LINE} />
      <path d="M27.5 38h9a4.5 4.5 0 0 1-9 0Z" fill="var(--peek-line)" />
      <Confetti />
    </>
  ),
  sleeping: (
    <>
      <path d="M21.8 33q3.2 3.6 6.4 0M35.8 33q3.2 3.6 6.4 0" {...LINE} />
      <path d="M30.6 39.2q1.4 1 2.8 0" {...LINE} />
      <circle cx="37.6" cy="41" r="2.6" fill="var(--peek-shine)" fillOpacity="0.55" />
      <path
        d="M45 17.5h5.2L45 24h5.2M53 8.5h3.8L53 13.4h3.8"
        fill="none"
        stroke="var(--peek-sleep)"
        strokeWidth="1.7"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </>
  ),
};

/** The small mascot shown on quiet screens. */
export function Peek({ pose, size }: { pose: PeekPose; size: number }) {
  return (
    <div aria-hidden data-pose={pose} className="peek shrink-0" style={{ width: size, height: size }}>
      <svg aria-hidden="true" focusable="false" viewBox="0 0 64 64" width="100%" height="100%">
        <circle cx="32" cy="34" r="28" fill="var(--peek-disc)" />
        <ellipse cx="32" cy="57.5" rx="22" ry="2.4" fill="var(--peek-ground)" />
        {pose !== "sleeping" && (
          <g fill="var(--peek-body)">
            <path d="M32 9.5q4.4 5 4.4 8a4.4 4.4 0 0 1-8.8 0q0-3 4.4-8Z" />
            <circle cx="24" cy="17.5" r="1.5" />
            <circle cx="40" cy="17.5" r="1.5" />
          </g>
        )}
        {ARMS[pose]}
        <path
          d="M32 19.5c13.4 0 23 10 23 23.4V51a6 6 0 0 1-6 6H15a6 6 0 0 1-6-6v-8.1c0-13.4 9.6-23.4 23-23.4Z"
          fill="var(--peek-body)"
        />
        <path d="M17 57c0-8 6.4-13 15-13s15 5 15 13Z" fill="var(--peek-belly)" />
        {FACE[pose]}
      </svg>
    </div>
  );
}
