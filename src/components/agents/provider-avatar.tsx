'use client';

import { useState } from 'react';
import { GENERIC_PROVIDER_IMAGE, providerLabel } from '@/common/agents/model-names.pure';
import { cn } from '@/src/components/kit';

/**
 * Lightness and chroma are the same for each hue, so the white letter stands out about equally on
 * whichever one is picked.
 */
const COLOURS = [262, 300, 195, 152, 55, 27, 350, 225].map((hue) => `oklch(0.5 0.13 ${hue})`);

function badgeColour(label: string): string {
  let hash = 0;
  // The unsigned shift keeps the hash between 0 and 2^32 - 1, so the remainder below is a valid
  // index. For "A" the hash is 65, and 65 % 8 = 1 picks hue 300.
  for (let index = 0; index < label.length; index++) hash = (hash * 31 + label.charCodeAt(index)) >>> 0;
  return COLOURS[hash % COLOURS.length]!;
}

/** The picture of a model's maker; where none can be had, its first letter. */
export function ProviderAvatar({
  src,
  providerSlug,
  size = 16,
  className,
}: {
  src: string;
  providerSlug: string;
  size?: number;
  className?: string;
}) {
  // Holds addresses rather than a flag, so a new src gets its own try while a generic picture that
  // failed isn't asked for again.
  const [failed, setFailed] = useState<string[]>([]);
  const image = [src, GENERIC_PROVIDER_IMAGE].find((address) => !failed.includes(address));
  const label = providerLabel(providerSlug);
  if (!image) {
    return (
      <span
        aria-hidden="true"
        className={cn('grid shrink-0 place-items-center rounded-[22%] font-semibold text-white', className)}
        style={{ width: size, height: size, fontSize: size * 0.6, backgroundColor: badgeColour(label) }}
      >
        {label.charAt(0).toUpperCase()}
      </span>
    );
  }
  return (
    // biome-ignore lint/performance/noImgElement: a small file of this page server
    <img
      src={image}
      alt=""
      width={size}
      height={size}
      onError={() => setFailed((known) => [...known, image])}
      className={cn('shrink-0 rounded-[22%]', className)}
    />
  );
}
