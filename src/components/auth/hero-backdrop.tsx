import type { ReactNode } from 'react';
import { cn } from '@/src/components/kit/cn';

/**
 * The product's mark grown to a landscape: the filled bowl is the sea, its brim the horizon, the drop the
 * sun above it.
 */
export function HeroBackdrop({ className, children }: { className?: string; children?: ReactNode }) {
  return (
    <div className={cn('relative isolate overflow-hidden bg-(--hero-sky)', className)} style={COLOURS}>
      <svg
        aria-hidden="true"
        viewBox="0 0 800 800"
        preserveAspectRatio="xMidYMax slice"
        className="absolute inset-0 -z-10 size-full"
      >
        <circle cx="560" cy="520" r="64" fill="var(--hero-sun)" />
        <rect y="596" width="800" height="204" fill="var(--hero-sea)" />
        <g fill="none" stroke="var(--hero-wave)" strokeWidth="1">
          {[0, 1, 2, 3, 4, 5, 6].map((ring) => (
            <path key={ring} d={arc(84 + ring * (34 + ring * 7))} />
          ))}
        </g>
      </svg>
      {children}
    </div>
  );
}

/** A half circle under the horizon, below the sun. */
function arc(radius: number): string {
  return `M${560 - radius} 596a${radius} ${radius} 0 0 0 ${2 * radius} 0`;
}

const COLOURS = {
  '--hero-sky': 'light-dark(oklch(0.945 0.012 250), oklch(0.235 0.018 262))',
  '--hero-sun': 'light-dark(oklch(1 0 0), oklch(0.93 0.02 85))',
  '--hero-sea': 'light-dark(oklch(0.53 0.2 262), oklch(0.42 0.15 262))',
  '--hero-wave': 'oklch(1 0 0 / 0.28)',
} as React.CSSProperties;
