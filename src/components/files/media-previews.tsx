'use client';

import { useState } from 'react';
import { cn } from '@/src/components/kit';
import { AudioPlayer, VideoPlayer } from './media-players';
import { mediaAddress } from './preview-content';
import { type PreviewProps, PreviewRead, Unshown, usePreview } from './preview-state';

const UNPLAYABLE = 'This recording can’t be played here. Open it in its own app instead.';

function useMedia(props: PreviewProps) {
  const { artifact, asked } = props;
  const reading = usePreview(props, () => mediaAddress(artifact, { asked }));
  const [broken, setBroken] = useState<string | null>(null);
  return { reading, broken, setBroken };
}

export function VideoPreview(props: PreviewProps) {
  const { brief, onEnlarge, className } = props;
  const { reading, broken, setBroken } = useMedia(props);
  return (
    <PreviewRead reading={reading}>
      {(address) =>
        address === broken ? (
          <Unshown reason={UNPLAYABLE} />
        ) : (
          <VideoPlayer
            url={address}
            onFullscreen={onEnlarge}
            compact={brief}
            onError={() => setBroken(address)}
            className={cn(brief ? 'size-full' : 'max-h-[70vh] rounded-md', className)}
          />
        )
      }
    </PreviewRead>
  );
}

export function AudioPreview(props: PreviewProps) {
  const { artifact, brief, className } = props;
  const { reading, broken, setBroken } = useMedia(props);
  return (
    <PreviewRead reading={reading}>
      {(address) =>
        address === broken ? (
          <Unshown reason={UNPLAYABLE} />
        ) : (
          <AudioPlayer
            url={address}
            name={artifact.name}
            compact={brief}
            onError={() => setBroken(address)}
            className={cn(brief ? 'h-full' : 'mx-auto max-w-lg rounded-lg', className)}
          />
        )
      }
    </PreviewRead>
  );
}
