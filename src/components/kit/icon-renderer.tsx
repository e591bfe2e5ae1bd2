'use client';

import type { LucideProps } from 'lucide-react';
import { lazy, Suspense } from 'react';

const NamedIcon = lazy(() => import('./named-icon'));

export type IconRendererProps = Omit<LucideProps, 'ref'> & {
  /** The address of an image, or a name in the icon set. */
  icon: string;
  fallback?: string;
  alt?: string;
};

export function IconRenderer({ icon, fallback = 'Circle', alt, ...rest }: IconRendererProps) {
  const { width, height, size } = rest;
  if (/^(https?:\/\/|\/)/.test(icon)) {
    const w = width ?? size;
    const h = height ?? size;
    return (
      // biome-ignore lint/performance/noImgElement: logos come from anywhere and are shown as they are
      <img
        src={icon}
        alt={alt ?? 'icon'}
        width={w ?? h}
        height={h ?? w}
        className={rest.className}
        style={rest.style}
      />
    );
  }
  const room = { width: width ?? size ?? 24, height: height ?? size ?? 24 };
  return (
    <Suspense fallback={<svg aria-hidden="true" {...room} className={rest.className} style={rest.style} />}>
      <NamedIcon names={[icon, fallback]} aria-hidden="true" {...rest} />
    </Suspense>
  );
}
