'use client';

import { Maximize, Music, Pause, Play, RotateCcw, RotateCw, Volume2, VolumeX } from 'lucide-react';
import { type MouseEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { formatMediaTime } from '@/common/text/duration.pure';
import { cn } from '@/src/components/kit';

/**
 * In seconds, for the buttons that skip back and forward.
 */
const SKIP = 10;
const CONTROLS_STAY_MS = 3_000;

/** What a player shows, read from its element: that alone knows what really plays. */
function usePlayer(media: RefObject<HTMLMediaElement | null>) {
  const [playing, setPlaying] = useState(false);
  const [muted, setMuted] = useState(false);
  const [volume, setVolume] = useState(1);
  const [duration, setDuration] = useState(0);
  const [time, setTime] = useState(0);
  const [buffered, setBuffered] = useState(0);
  // A ref and not state: the handlers must see the change at once, and nothing drawn depends on
  // it.
  const measuring = useRef(false);

  const onTimeUpdate = () => {
    const element = media.current;
    if (!element) return;
    setTime(element.currentTime);
    const { length } = element.buffered;
    // Takes the end of the last loaded range. After a jump there may be gaps: with 0–10 and 50–60
    // seconds loaded, the bar is drawn up to 60.
    if (length > 0) setBuffered(element.buffered.end(length - 1));
  };
  /** A recording that a browser made doesn't say how long it is. The way to its end does. */
  const readDuration = () => {
    const element = media.current;
    if (!element) return;
    const { duration: length } = element;
    // The flag lets the jump happen once. This handler runs for both loadedmetadata and
    // durationchange, and would otherwise jump again each time while the length is still infinite.
    if (length === Number.POSITIVE_INFINITY && !measuring.current) {
      measuring.current = true;
      // A position far past any end makes the browser look for the real one, which it then reports
      // through durationchange.
      element.currentTime = Number.MAX_SAFE_INTEGER;
    } else if (measuring.current && Number.isFinite(length)) {
      // The length is found now, so the recording goes back to its start and the next report
      // counts as an ordinary one.
      measuring.current = false;
      element.currentTime = 0;
    }
    // While measuring, this stores Infinity, which `share` draws as an empty bar and SeekBar
    // treats as unknown, with its slider disabled.
    setDuration(length);
  };
  // Keeps the target within the recording: 10 seconds back from 4 lands at 0, and 10 forward from
  // 115 of 120 lands at 120. As long as the duration is still 0, each target becomes 0. The shown
  // time isn't set here but follows from the element's timeupdate.
  const seek = (to: number) => {
    if (media.current) media.current.currentTime = Math.min(Math.max(to, 0), duration);
  };
  // `events` has no handler for volume changes, so the element and the state must be set together
  // here and in changeVolume, or the button would show something else than what is heard.
  const mute = (wanted: boolean) => {
    if (media.current) media.current.muted = wanted;
    setMuted(wanted);
  };
  return {
    playing,
    muted,
    volume,
    duration,
    time,
    buffered,
    seek,
    mute,
    // Doesn't set `playing` itself. The element's own play and pause events do that, so the button
    // changes only when playback really does.
    toggle() {
      if (playing) media.current?.pause();
      // A source that can't be played stays paused.
      else media.current?.play().catch(() => {});
    },
    // Expects 0 to 1, the range of the slider; the browser throws for a volume outside it.
    changeVolume(wanted: number) {
      if (media.current) media.current.volume = wanted;
      setVolume(wanted);
      // Pulling the slider to 0 mutes, and any other position unmutes, so moving it is enough to
      // hear something again.
      mute(wanted === 0);
    },
    events: {
      onTimeUpdate,
      onProgress: onTimeUpdate,
      onLoadedMetadata: readDuration,
      onDurationChange: readDuration,
      // These handlers have to be spread onto the same element that the ref points to. Without
      // them playing, time and duration would stay at their starting values.
      onPlay: () => setPlaying(true),
      onPause: () => setPlaying(false),
      onEnded: () => setPlaying(false),
    },
  };
}

type Player = ReturnType<typeof usePlayer>;

/**
 * A part as a percentage for CSS widths: 30 of 120 seconds gives 25. An unknown length (0, NaN or
 * Infinity) gives 0, so no invalid width reaches the style, and rounding past the end stops at
 * 100.
 */
const share = (part: number, whole: number) =>
  Number.isFinite(whole) && whole > 0 ? Math.min(100, (part / whole) * 100) : 0;

/**
 * The visible bar and knob are only drawn. A transparent range input lies over them and takes
 * mouse, touch and keyboard, so seeking keeps the browser's own slider behaviour. The bubble with
 * the time ignores the pointer, or it would get in the way of the input.
 */
function SeekBar({ player: { time, duration, buffered, seek }, accent }: { player: Player; accent: string }) {
  const [pointed, setPointed] = useState<{ x: number; time: number } | null>(null);
  // Same condition as in `share`. Until it holds, the input is disabled with a maximum of 0, and
  // pointing at the bar shows no time.
  const known = Number.isFinite(duration) && duration > 0;
  const at = (event: MouseEvent<HTMLElement>) => {
    const { left, width } = event.currentTarget.getBoundingClientRect();
    const x = event.clientX - left;
    // With the bar starting at 100 px and 400 px wide, a pointer at 200 px gives x = 100 and a
    // quarter of the duration, 30 of 120 seconds. The time is clamped to the recording; x stays in
    // pixels from the left edge, to place the bubble.
    return { x, time: Math.min(Math.max(x / width, 0), 1) * duration };
  };
  return (
    <div className="group/seek relative flex h-4 items-center">
      <div className="relative h-1 w-full overflow-hidden rounded-full bg-white/25 transition-[height] group-hover/seek:h-1.5">
        <span
          className="absolute inset-y-0 left-0 bg-white/35"
          style={{ width: `${share(buffered, duration)}%` }}
        />
        <span
          className={cn('absolute inset-y-0 left-0', accent)}
          style={{ width: `${share(time, duration)}%` }}
        />
      </div>
      <span
        aria-hidden="true"
        className={cn(
          'absolute size-3 -translate-x-1/2 rounded-full opacity-0 group-focus-within/seek:opacity-100 group-hover/seek:opacity-100',
          accent,
        )}
        style={{ left: `${share(time, duration)}%` }}
      />
      <input
        type="range"
        aria-label="Position"
        aria-valuetext={`${formatMediaTime(time)} of ${formatMediaTime(duration)}`}
        min={0}
        max={known ? duration : 0}
        step="any"
        value={time}
        disabled={!known}
        onChange={(event) => seek(event.target.valueAsNumber)}
        onMouseMove={(event) => known && setPointed(at(event))}
        onMouseLeave={() => setPointed(null)}
        className="absolute inset-0 size-full cursor-pointer opacity-0"
      />
      {pointed ? (
        <span
          className="pointer-events-none absolute bottom-4 -translate-x-1/2 rounded-sm bg-black/80 px-1.5 py-0.5 text-2xs tabular-nums"
          style={{ left: pointed.x }}
        >
          {formatMediaTime(pointed.time)}
        </span>
      ) : null}
    </div>
  );
}

const Control = ({
  label,
  onClick,
  className,
  children,
}: {
  label: string;
  onClick: () => void;
  className?: string;
  children: ReactNode;
}) => (
  <button
    type="button"
    aria-label={label}
    title={label}
    onClick={onClick}
    className={cn(
      'bm-focus grid size-7 shrink-0 place-items-center rounded-md text-white/85 hover:bg-white/15 hover:text-white [&>svg]:size-4',
      className,
    )}
  >
    {children}
  </button>
);

const PlayButton = ({ player, className }: { player: Player; className?: string }) => (
  <Control label={player.playing ? 'Pause' : 'Play'} onClick={player.toggle} className={className}>
    {player.playing ? <Pause fill="currentColor" /> : <Play fill="currentColor" />}
  </Control>
);

/**
 * The sign of `by` chooses label and icon: -10 reads "Back 10 seconds". The sum may lie outside
 * the recording, as seek brings it back in.
 */
const SkipButton = ({ player, by, className }: { player: Player; by: number; className?: string }) => (
  <Control
    label={by < 0 ? `Back ${-by} seconds` : `Forward ${by} seconds`}
    onClick={() => player.seek(player.time + by)}
    className={className}
  >
    {by < 0 ? <RotateCcw /> : <RotateCw />}
  </Control>
);

/** The slider unfolds on the side that has room, so the button stays under the mouse. */
const Volume = ({ player, width, className }: { player: Player; width: string; className?: string }) => {
  // A volume of 0 shows the crossed-out speaker even when the player isn't muted, for instance
  // after unmuting with the slider at 0.
  const silent = player.muted || player.volume === 0;
  return (
    <div className={cn('group/volume flex items-center', className)}>
      <Control label={player.muted ? 'Unmute' : 'Mute'} onClick={() => player.mute(!player.muted)}>
        {silent ? <VolumeX /> : <Volume2 />}
      </Control>
      <input
        type="range"
        aria-label="Volume"
        min={0}
        max={1}
        step={0.1}
        value={player.muted ? 0 : player.volume}
        onChange={(event) => player.changeVolume(event.target.valueAsNumber)}
        className={cn(
          // Folded, its knob would take the presses on the button beside it.
          'pointer-events-none h-1 w-0 cursor-pointer accent-white opacity-0 transition-[width,opacity] focus-visible:opacity-100 group-hover/volume:pointer-events-auto group-hover/volume:opacity-100 max-md:hidden',
          width,
        )}
      />
    </div>
  );
};

const Times = ({ player: { time, duration } }: { player: Player }) => (
  <span className="whitespace-nowrap px-1 text-white/80 text-xs tabular-nums">
    {formatMediaTime(time)} / {formatMediaTime(duration)}
  </span>
);

/** Plays a film where it stands. Nothing starts by itself. */
export function VideoPlayer({
  url,
  className,
  onFullscreen,
  showFullscreenButton = true,
  compact = false,
  onError,
}: {
  url: string;
  className?: string;
  onFullscreen?: () => void;
  /**
   * Has an effect only together with onFullscreen: the button is left out when there is nothing to
   * call.
   */
  showFullscreenButton?: boolean;
  /** Has little room: only what a short look needs. */
  compact?: boolean;
  onError?: () => void;
}) {
  // The ref is still empty during the first render. usePlayer reads it only inside handlers, which
  // run once the element is mounted.
  const media = useRef<HTMLVideoElement>(null);
  const player = usePlayer(media);
  const [over, setOver] = useState(false);
  const [shown, setShown] = useState(true);
  const { playing } = player;

  // Paused, or with the mouse over the player, the controls stay. Otherwise they fade 3 seconds
  // after playing began or the mouse left.
  useEffect(() => {
    // Comes before the early return, so that pausing or entering brings hidden controls back.
    setShown(true);
    if (!playing || over) return;
    const timer = setTimeout(() => setShown(false), CONTROLS_STAY_MS);
    // Cancels the wait when the film is paused or the mouse returns before it ends; otherwise the
    // old timer would hide controls that should stay.
    return () => clearTimeout(timer);
  }, [playing, over]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the controls in view
    <div
      className={cn('relative aspect-video w-full overflow-hidden bg-black text-white', className)}
      onMouseEnter={() => setOver(true)}
      onMouseLeave={() => setOver(false)}
      onMouseMove={() => setShown(true)}
    >
      <video
        ref={media}
        src={url}
        playsInline
        preload="metadata"
        onClick={player.toggle}
        onError={onError}
        {...player.events}
        className="absolute inset-0 size-full object-contain"
      />
      {playing ? null : (
        <button
          type="button"
          tabIndex={-1}
          aria-hidden="true"
          onClick={player.toggle}
          className="absolute inset-0 grid place-items-center bg-black/25"
        >
          <span
            className={cn(
              'grid place-items-center rounded-full bg-black/55 backdrop-blur-sm',
              compact ? '-mt-6 size-11' : 'size-16 md:size-20',
            )}
          >
            <Play fill="currentColor" className={cn('ml-0.5', compact ? 'size-4.5' : 'size-7')} />
          </span>
        </button>
      )}
      <div
        className={cn(
          'absolute inset-x-0 bottom-0 bg-linear-to-t from-black/75 to-transparent px-3 pt-6 pb-1.5 transition-opacity duration-300 has-focus-visible:opacity-100',
          !shown && playing && 'opacity-0',
        )}
      >
        <SeekBar player={player} accent="bg-red-500" />
        <div className="flex items-center gap-0.5">
          <PlayButton player={player} />
          {compact ? null : (
            <>
              <SkipButton player={player} by={-SKIP} className="max-md:hidden" />
              <SkipButton player={player} by={SKIP} className="max-md:hidden" />
            </>
          )}
          <Volume player={player} width="focus-visible:w-20 group-hover/volume:w-20" />
          <Times player={player} />
          <span className="flex-1" />
          {showFullscreenButton && onFullscreen ? (
            <Control label="Show it larger" onClick={onFullscreen}>
              <Maximize />
            </Control>
          ) : null}
        </div>
      </div>
    </div>
  );
}

/** Plays a recording. `compact` is for where something around it names it; then it fills its space. */
export function AudioPlayer({
  url,
  name,
  className,
  compact = false,
  onError,
}: {
  url: string;
  /**
   * Shown as text only in the full layout; with `compact` it isn't drawn at all.
   */
  name: string;
  className?: string;
  compact?: boolean;
  onError?: () => void;
}) {
  const media = useRef<HTMLAudioElement>(null);
  const player = usePlayer(media);
  // Used for two rings that pulse at 2 and 2.5 seconds, so they drift apart and meet again every
  // 10 seconds. They exist only while playing, and are hidden for people who prefer reduced
  // motion.
  const ring = 'absolute size-20 animate-ping rounded-full border border-white/40 motion-reduce:hidden';
  return (
    <div className={cn('flex w-full flex-col overflow-hidden bg-neutral-900 text-white', className)}>
      <audio ref={media} src={url} preload="metadata" onError={onError} {...player.events} />
      <div
        className={cn(
          'relative grid place-items-center overflow-hidden bg-linear-to-br from-(--bm-blue)/45 to-violet-500/35',
          compact ? 'min-h-0 flex-1' : 'h-32',
        )}
      >
        {player.playing ? (
          <>
            <span className={ring} style={{ animationDuration: '2s' }} />
            <span className={ring} style={{ animationDuration: '2.5s' }} />
          </>
        ) : null}
        <span
          className={cn('grid place-items-center rounded-full bg-black/30', compact ? 'size-12' : 'size-20')}
        >
          <Music aria-hidden="true" className={cn('text-sky-300', compact ? 'size-5' : 'size-8')} />
        </span>
      </div>
      <div className="px-3 py-1.5">
        {compact ? null : <p className="truncate py-1 font-medium text-sm">{name}</p>}
        <SeekBar player={player} accent="bg-sky-400" />
        <div className="flex items-center gap-0.5">
          <SkipButton player={player} by={-SKIP} />
          <PlayButton player={player} className="rounded-full bg-sky-500 hover:bg-sky-400" />
          <SkipButton player={player} by={SKIP} />
          <Times player={player} />
          <span className="flex-1" />
          <Volume
            player={player}
            width="focus-visible:w-16 group-hover/volume:w-16"
            className="flex-row-reverse"
          />
        </div>
      </div>
    </div>
  );
}
