'use client';

import { type ReactNode, useEffect, useRef, useState } from 'react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import type { AppRecord } from '@/common/records/app';
import { cn } from '@/src/components/kit';
import { quarnApi } from '@/src/quarn-client/desktop-api';
import { AppTypeIcon } from './app-type-icon';

/** Pictures that the host takes only for those who are signed in there. */
const ELSEWHERE = /^https:\/\/vercel\.com\/.*screenshot/;

/** An app at a glance: its photograph, else how it looks at an address, else the mark of its kind. */
export function AppThumb({
  imageUrl,
  address,
  name,
  type,
  framework,
  hint,
  className = 'h-25 w-40',
}: {
  imageUrl?: string | null;
  /** Where it runs; without one nothing is loaded. */
  address?: string | null;
  name: string;
  type?: string | null;
  framework?: string | null;
  /** Said where there is no picture; for those large enough to read it. */
  hint?: string;
  /** Its size. */
  className?: string;
}) {
  const image = imageUrl && !ELSEWHERE.test(imageUrl) ? imageUrl : null;
  const live = useFramable(image ? null : address);
  return (
    <div
      className={cn(
        'grid shrink-0 place-items-center overflow-hidden rounded-md',
        (image || live) && 'border',
        className,
      )}
      style={{ background: appTypeMeta(type, framework).accent.tint }}
    >
      {image || live ? (
        <Screen type={type}>
          {image ? (
            // biome-ignore lint/performance/noImgElement: it lies wherever the app was photographed
            <img src={image} alt="" className="size-full object-cover object-top" />
          ) : (
            <AppFrame key={live} address={live!} name={name} phone={type === 'mobile'} />
          )}
        </Screen>
      ) : (
        <span className="@container flex size-full flex-col items-center justify-center gap-2 text-muted-foreground">
          <AppTypeIcon type={type} framework={framework} size={26} strokeWidth={1.5} className="max-h-3/5" />
          {hint ? <span className="px-4 text-center @max-[14rem]:hidden">{hint}</span> : null}
        </span>
      )}
    </div>
  );
}

/** What to do with an app that has nothing to be seen yet. */
export const pictureHint = ({ type, deployable }: Pick<AppRecord, 'type' | 'deployable'>) =>
  deployable === false ? 'Build it now — deploying comes later' : appTypeMeta(type).pictureHint;

/** The address once the desktop lets it be framed, which it does only for an app that answers. */
function useFramable(address: string | null | undefined): string | null {
  const [allowed, setAllowed] = useState<string | null>(null);
  useEffect(() => {
    if (!address) return;
    let left = false;
    quarnApi()
      ?.registerPreviewUrl(address)
      .then(
        (isAllowed) => left || setAllowed(isAllowed ? address : null),
        () => {}, // Then there is nothing to see.
      );
    return () => {
      left = true;
    };
  }, [address]);
  return address && allowed === address ? address : null;
}

/** A phone's app stands in a phone, a desktop's in a window, a page alone. */
function Screen({ type, children }: { type?: string | null; children: ReactNode }) {
  if (type === 'desktop') return <MacWindowFrame>{children}</MacWindowFrame>;
  const phone = type === 'mobile';
  return (
    <div
      className={cn(
        'overflow-hidden bg-white bg-clip-padding',
        phone ? 'aspect-[390/844] h-[92%] rounded-lg border-2 border-black/80' : 'size-full',
      )}
    >
      {children}
    </div>
  );
}

/** A window's title bar with its three buttons, small enough for a picture. */
const MacWindowFrame = ({ children }: { children: ReactNode }) => (
  <div className="flex h-[86%] w-[92%] flex-col overflow-hidden rounded-md border border-black/20 bg-white shadow-sm">
    <div aria-hidden="true" className="flex h-2.5 shrink-0 items-center gap-0.75 bg-[#e8e8e8] px-1.5">
      <span className="size-1 rounded-full bg-[#ff5f57]" />
      <span className="size-1 rounded-full bg-[#febc2e]" />
      <span className="size-1 rounded-full bg-[#28c840]" />
    </div>
    <div className="min-h-0 flex-1 overflow-hidden">{children}</div>
  </div>
);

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
    const observer = new ResizeObserver(() =>
      setScale(Math.max(element.clientWidth / width, element.clientHeight / height)),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [width, height]);
  return (
    <div ref={box} className="size-full overflow-hidden">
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
