'use client';

import { Play } from 'lucide-react';
import { useState } from 'react';
import { artifactViewer } from '@/common/files/open-rules.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { AiAgentTaskFile } from '@/common/records/ai-agent-task';

export const isRecording = ({ url, name }: AiAgentTaskFile) =>
  [url, name].some((place) => artifactViewer(null, place) === 'video');

/** A recording that came with a request; it loads once somebody wants to see it. */
export function RecordingCard({
  file: { url, name, description },
  showsWorkflow,
  isLive,
}: {
  file: AiAgentTaskFile;
  /** An agent is to make a workflow of what it shows. Any other film is called what its owner calls it. */
  showsWorkflow: boolean;
  isLive: boolean;
}) {
  const title = name || description || fileNameOf(url);
  const [playing, setPlaying] = useState(false);
  return (
    <figure className="max-w-md overflow-hidden rounded-lg border bg-surface">
      {playing ? (
        // biome-ignore lint/a11y/useMediaCaption: a recording of a screen brings none
        <video
          src={url}
          controls
          autoPlay
          onEnded={() => setPlaying(false)}
          className="aspect-video w-full bg-black"
        />
      ) : (
        <button
          type="button"
          onClick={() => setPlaying(true)}
          className="bm-focus flex aspect-video max-h-48 w-full flex-col items-center justify-center gap-2 bg-sunken text-muted-foreground hover:text-foreground"
        >
          <span className="grid size-10 place-items-center rounded-full border bg-raised shadow-sm">
            <Play aria-hidden="true" className="ml-0.5 size-4" />
          </span>
          Click to play recording
        </button>
      )}
      <figcaption className="border-t px-3 py-2" title={title}>
        <p className="truncate font-medium">{showsWorkflow ? 'Screen Recording' : title}</p>
        {showsWorkflow && isLive ? (
          <p className="text-muted-foreground text-xs">
            AI will analyze this recording to build your workflow
          </p>
        ) : null}
        <p className="truncate text-2xs text-faint" title={url}>
          {url}
        </p>
      </figcaption>
    </figure>
  );
}
