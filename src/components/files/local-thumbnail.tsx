'use client';

import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { peekLocalMedia, readLocalMedia, subscribeLocalMedia } from '@/src/components/common/local-media';
import { Picture } from '@/src/components/common/picture';
import { cn, Skeleton } from '@/src/components/kit';
import { openArtifact } from './artifact-open';

/** A file of this computer as an address to draw: null when it can't be read, nothing while that isn't known. */
export function useLocalMedia(path: string | null | undefined): string | null | undefined {
  const [found, setFound] = useState<{ path: string; address: string | null }>();
  useEffect(() => {
    if (!path) return;
    let gone = false;
    const read = () => readLocalMedia(path).then((address) => gone || setFound({ path, address }));
    void read();
    const unsubscribe = subscribeLocalMedia(path, () => void read());
    return () => {
      gone = true;
      unsubscribe();
    };
  }, [path]);
  if (!path) return null;
  return found?.path === path ? found.address : peekLocalMedia(path);
}

/** A picture, film or recording of this computer, small. It is gone when its file can't be read. */
export function LocalThumbnail({
  path,
  fallbackPath,
  onOpen,
  alt = '',
  className,
  onUnavailable,
  fallback = null,
  mediaKind = 'image',
}: {
  path: string;
  fallbackPath?: string;
  onOpen?: () => void;
  alt?: string;
  className?: string;
  onUnavailable?: () => void;
  /** Stands in its place until the file can be read. */
  fallback?: ReactNode;
  mediaKind?: 'image' | 'video' | 'audio';
}): ReactNode {
  const first = useLocalMedia(path);
  const second = useLocalMedia(first === null && fallbackPath !== path ? fallbackPath : null);
  const [broken, setBroken] = useState<string | null>(null);
  const address = first ?? (first === null ? second : undefined);
  const unavailable = address === null || (address !== undefined && address === broken);

  const tell = useEffectEvent(() => onUnavailable?.());
  useEffect(() => {
    if (unavailable) tell();
  }, [unavailable]);

  if (unavailable) return fallback;
  if (!address) return <Skeleton className={cn('size-16 rounded-md', className)} />;
  const fail = () => setBroken(address);
  if (mediaKind === 'video') {
    return (
      // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
      <video
        src={address}
        controls
        preload="metadata"
        aria-label={alt || 'Video artifact'}
        onError={fail}
        className={cn('h-32 max-w-full rounded-md bg-black', className)}
      />
    );
  }
  if (mediaKind === 'audio') {
    return (
      // biome-ignore lint/a11y/useMediaCaption: an agent's recording brings none
      <audio
        src={address}
        controls
        preload="metadata"
        aria-label={alt || 'Audio artifact'}
        onError={fail}
        className={cn('h-9 max-w-full', className)}
      />
    );
  }
  const source = first ? path : (fallbackPath ?? path);
  const open = onOpen ?? (() => void openArtifact({ href: source, local: true }));
  return (
    <button
      type="button"
      title={alt ? `Open ${alt}` : 'Open this picture'}
      onClick={open}
      className={cn('bm-focus size-16 shrink-0 overflow-hidden rounded-md border bg-muted', className)}
    >
      <Picture src={address} alt={alt} onError={fail} className="size-full object-cover object-top" />
    </button>
  );
}
