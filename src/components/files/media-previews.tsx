'use client';

import { cn } from '@/src/components/kit';
import { AudioPlayer, VideoPlayer } from './media-players';
import { MediaRead, type PreviewProps } from './preview-state';

/**
 * Both previews hand this text to MediaRead as `unshown`, so sound and video share one wording.
 */
const UNPLAYABLE = 'This recording can’t be played here. Open it in its own app instead.';

/**
 * The player gets its address and its error handler from MediaRead, which takes the whole props;
 * only size and enlarging are settled here. A brief one fills its box, a full one stops at 70vh.
 */
export function VideoPreview(props: PreviewProps) {
  const { brief, onEnlarge, className } = props;
  return (
    <MediaRead of={props} unshown={UNPLAYABLE}>
      {(address, onError) => (
        <VideoPlayer
          url={address}
          onFullscreen={onEnlarge}
          compact={brief}
          onError={onError}
          className={cn(brief ? 'size-full' : 'max-h-[70vh] rounded-md', className)}
        />
      )}
    </MediaRead>
  );
}

/**
 * Runs through MediaRead like the video, but passes the artifact's name and leaves `onEnlarge`
 * unused.
 */
export function AudioPreview(props: PreviewProps) {
  const { artifact, brief, className } = props;
  return (
    <MediaRead of={props} unshown={UNPLAYABLE}>
      {(address, onError) => (
        <AudioPlayer
          url={address}
          name={artifact.name}
          compact={brief}
          onError={onError}
          className={cn(brief ? 'h-full' : 'mx-auto max-w-lg rounded-lg', className)}
        />
      )}
    </MediaRead>
  );
}
