'use client';

import { ImageIcon } from 'lucide-react';
import { useState } from 'react';
import { Picture } from '@/src/components/common/picture';

/** The logo of a business, whole, or what stands in for one. */
export function BrandLogo({ url }: { url: string }) {
  /** The logo that can't be loaded. */
  const [broken, setBroken] = useState<string | null>(null);
  return (
    <span className="grid size-16 shrink-0 place-items-center overflow-hidden rounded-md border bg-sunken text-faint">
      {url && url !== broken ? (
        <Picture
          src={url}
          alt="Logo"
          className="size-full object-contain p-1.5"
          onError={() => setBroken(url)}
        />
      ) : (
        <ImageIcon role="img" aria-label={url ? 'The logo can’t be loaded' : 'No logo'} className="size-5" />
      )}
    </span>
  );
}
