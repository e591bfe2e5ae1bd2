'use client';

import { useEffect, useRef, useState } from 'react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import { cn } from '@/src/components/kit';
import { AppTypeIcon } from '@/src/components/shell/app-type-icon';

/** An app at a glance: as it looks at an address, or the mark of its kind. */
export function AppThumb({
  address,
  name,
  type,
  className = 'h-25 w-40',
}: {
  /** Where it runs; without one nothing is loaded. */
  address: string | null | undefined;
  name: string;
  type?: string | null;
  /** Its size. */
  className?: string;
}) {
  return (
    <div
      className={cn('grid shrink-0 place-items-center overflow-hidden rounded-md', className)}
      style={{ background: appTypeMeta(type).accent.tint }}
    >
      {address ? (
        <AppFrame key={address} address={address} name={name} phone={type === 'mobile'} />
      ) : (
        <AppTypeIcon type={type} size={26} strokeWidth={1.5} />
      )}
    </div>
  );
}

/** What a browser window, or a phone, shows; drawn smaller. */
const BROWSER = { width: 1280, height: 800 };
const PHONE = { width: 390, height: 844 };

/** An app as people see it, to look at and not to use. */
function AppFrame({ address, name, phone }: { address: string; name: string; phone: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  const [scale, setScale] = useState(0);
  const { width, height } = phone ? PHONE : BROWSER;
  useEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setScale(element.clientWidth / width));
    observer.observe(element);
    return () => observer.disconnect();
  }, [width]);
  return (
    <div
      ref={box}
      className={cn(
        'overflow-hidden bg-white',
        phone ? 'aspect-[390/844] h-[92%] rounded-lg border-2 border-black/80' : 'size-full border',
      )}
    >
      {scale > 0 ? (
        <iframe
          src={address}
          title={`${name}, as it looks now`}
          tabIndex={-1}
          loading="lazy"
          sandbox="allow-scripts allow-same-origin"
          referrerPolicy="no-referrer"
          className="pointer-events-none origin-top-left border-0"
          style={{ width, height, transform: `scale(${scale})` }}
        />
      ) : null}
    </div>
  );
}
