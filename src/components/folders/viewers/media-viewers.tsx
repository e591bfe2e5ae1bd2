'use client';

import { Music, RotateCcw, ZoomIn, ZoomOut } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { CollabOpenFile } from '@/src/components/folders/collab-store';
import { ToolButton } from '@/src/components/folders/tool-button';
import { OpenElsewhere, ViewerBar } from './viewer-parts';

/** Light in both looks, as the paper that drawings are made for. */
const CHECKERED =
  'bg-white bg-[repeating-conic-gradient(#dcdcd8_0_25%,transparent_0_50%)] bg-size-[20px_20px]';

/** Not every format is known here, and a file may be damaged. What is written anew is tried again. */
function useUnshown(file: CollabOpenFile, reason: string): [ReactNode, () => void] {
  const [broken, setBroken] = useState<string | null>(null);
  const unshown = broken === file.content ? <OpenElsewhere file={file}>{reason}</OpenElsewhere> : null;
  return [unshown, () => setBroken(file.content)];
}

const UNSHOWN = 'This picture can’t be shown here.';
const UNPLAYABLE = 'This recording can’t be played here.';

export function ImageFileViewer({ file }: { file: CollabOpenFile }) {
  const [unshown, onError] = useUnshown(file, UNSHOWN);
  return unshown ?? <Picture file={file} onError={onError} />;
}

function Picture({ file, onError }: { file: CollabOpenFile; onError: () => void }) {
  const [zoom, setZoom] = useState(1);
  const ground = useRef<HTMLDivElement>(null);
  // Its middle stays in the middle.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once it is drawn at another size
  useLayoutEffect(() => {
    const { scrollWidth, clientWidth, scrollHeight, clientHeight } = ground.current!;
    ground.current!.scrollTo((scrollWidth - clientWidth) / 2, (scrollHeight - clientHeight) / 2);
  }, [zoom]);
  return (
    <div className="flex h-full flex-col">
      <ViewerBar>
        <ToolButton
          label="Zoom out"
          disabled={zoom <= 0.25}
          onClick={() => setZoom(Math.max(0.25, zoom - 0.25))}
        >
          <ZoomOut aria-hidden="true" />
        </ToolButton>
        <span className="w-9 text-center tabular-nums">{Math.round(zoom * 100)}%</span>
        <ToolButton label="Zoom in" disabled={zoom >= 4} onClick={() => setZoom(Math.min(4, zoom + 0.25))}>
          <ZoomIn aria-hidden="true" />
        </ToolButton>
        <ToolButton label="Reset" disabled={zoom === 1} onClick={() => setZoom(1)}>
          <RotateCcw aria-hidden="true" />
        </ToolButton>
      </ViewerBar>
      <div ref={ground} className={`min-h-0 flex-1 overflow-auto ${CHECKERED}`}>
        {/* The ground grows with the picture, so that all of it can be scrolled to. */}
        <div
          className="grid grid-cols-1 grid-rows-1 place-items-center p-4"
          style={{ width: `${Math.max(1, zoom) * 100}%`, height: `${Math.max(1, zoom) * 100}%` }}
        >
          {/* biome-ignore lint/performance/noImgElement: a file of the folder */}
          <img
            src={file.content}
            alt={fileNameOf(file.relativePath)}
            draggable={false}
            onError={onError}
            className="max-h-full max-w-full object-contain"
            style={zoom < 1 ? { transform: `scale(${zoom})` } : { zoom }}
          />
        </div>
      </div>
    </div>
  );
}

export function VideoFileViewer({ file }: { file: CollabOpenFile }) {
  const [unshown, onError] = useUnshown(file, UNPLAYABLE);
  if (unshown) return unshown;
  return (
    <div className="grid h-full place-items-center bg-black">
      {/* biome-ignore lint/a11y/useMediaCaption: a file of the user */}
      <video src={file.content} controls onError={onError} className="max-h-full max-w-full" />
    </div>
  );
}

export function AudioFileViewer({ file }: { file: CollabOpenFile }) {
  const [unshown, onError] = useUnshown(file, UNPLAYABLE);
  if (unshown) return unshown;
  return (
    <div className="grid h-full place-content-center justify-items-center gap-4 p-6">
      <Music aria-hidden="true" className="size-12 text-faint" strokeWidth={1.25} />
      <p className="max-w-full truncate font-medium">{fileNameOf(file.relativePath)}</p>
      {/* biome-ignore lint/a11y/useMediaCaption: a file of the user */}
      <audio src={file.content} controls onError={onError} />
    </div>
  );
}
