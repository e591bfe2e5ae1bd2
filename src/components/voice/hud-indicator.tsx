/*
 * Draws the small signs of the voice bar: one for a record of news, and the bars for speech.
 * HudIndicator asks hudWords for a glyph and a tone, then picks a moving sign for work under way
 * and for pictures, or else a plain icon. The movements are named in inline styles but defined in
 * HudMotions, which neither of the other two renders, so it has to be on the page for them to
 * move.
 */
import {
  AudioLines,
  CircleCheck,
  CircleX,
  CodeXml,
  File,
  Image,
  Info,
  Link,
  type LucideIcon,
  Mic,
  Play,
  SquareCheck,
  Video,
  Volume1,
} from 'lucide-react';
import { cn } from '@/src/components/kit/cn';
import { type HudGlyph, type HudRecord, type HudTone, hudWords } from './hud-words.pure';

/**
 * The type asks for an icon for each glyph, so a new glyph doesn't compile until it has one here.
 */
const GLYPHS: Record<HudGlyph, LucideIcon> = {
  voice: Mic,
  task: SquareCheck,
  check: CircleCheck,
  error: CircleX,
  image: Image,
  video: Video,
  audio: Volume1,
  code: CodeXml,
  link: Link,
  file: File,
  info: Info,
};

export const HUD_TONE: Record<HudTone, string> = {
  neutral: 'text-muted-foreground',
  accent: 'text-link',
  success: 'text-success',
  danger: 'text-danger',
};

/** The motions of the bar, once in its page. */
export function HudMotions() {
  // React puts a style with href and precedence into the head and keeps one for each href, so
  // rendering this twice does no harm. Most keyframes give only one end; the other is the
  // element's own style. Renaming one means renaming it in the inline styles too.
  return (
    <style href="voice-hud" precedence="high">
      {`@keyframes hud-ring { to { transform: scale(2.2); opacity: 0 } }
@keyframes hud-pop { from { transform: scale(0.4); opacity: 0 } }
@keyframes hud-shimmer { from { background-position: 200% 0 } }
@keyframes hud-bar { from { height: 5px } to { height: 13px } }
@keyframes hud-fade { from { opacity: 0 } }`}
    </style>
  );
}

/** A sign of what happens, which moves as long as it is about something that does. */
export function HudIndicator({ record }: { record: HudRecord }) {
  const { glyph, tone } = hudWords(record);
  const colour = HUD_TONE[tone];
  // Both are checked, because progress can come with another glyph, which then gets the plain icon
  // below.
  if (record.type === 'task_progress' && glyph === 'task') {
    return (
      <span aria-hidden="true" className={cn('relative grid size-3.5 shrink-0 place-items-center', colour)}>
        <span
          className="absolute size-2 rounded-full border border-current"
          style={{ animation: 'hud-ring 1.5s ease-out infinite' }}
        />
        <span className="size-1.5 animate-pulse rounded-full bg-current" />
      </span>
    );
  }
  if (record.type === 'artifact' && (glyph === 'image' || glyph === 'video')) {
    // The band of light is painted twice as wide as the box, which leaves room for hud-shimmer to
    // slide it from 200% back to 0.
    const shimmer =
      'linear-gradient(110deg, transparent 35%, currentColor 50%, transparent 65%) 0 0 / 200% 100%';
    return (
      <span
        aria-hidden="true"
        className={cn('relative grid size-3.5 shrink-0 place-items-center rounded-[4px] border', colour)}
      >
        {glyph === 'video' ? (
          <Play className="size-2 animate-pulse fill-current" />
        ) : (
          <span
            className="absolute inset-0 rounded-[3px] opacity-30"
            style={{ background: shimmer, animation: 'hud-shimmer 2s ease-in-out infinite' }}
          />
        )}
      </span>
    );
  }
  // Messages get the sound waves whatever their glyph is, and so does audio.
  const isSound = record.type === 'message' || glyph === 'audio';
  const Glyph = isSound ? AudioLines : GLYPHS[glyph];
  // The check pops up once, as its animation has no repeat. Check and error are drawn with a
  // slightly thicker line.
  return (
    <Glyph
      aria-hidden="true"
      strokeWidth={glyph === 'check' || glyph === 'error' ? 1.8 : 1.5}
      className={cn('size-3.5 shrink-0', colour)}
      style={glyph === 'check' ? { animation: 'hud-pop 0.4s ease-out' } : undefined}
    />
  );
}

/** Four bars that move while the agent speaks. */
export function VoiceBars({ active }: { active: boolean }) {
  // Each bar starts 0.12 s after the one before it, the last at 0.36 s, so they move as a wave.
  // They swing between 5 and 13 px, within the 14 px of the row, and rest at 5 px when inactive.
  return (
    <span aria-hidden="true" className="flex h-3.5 shrink-0 items-center gap-[2.5px]">
      {[0, 1, 2, 3].map((bar) => (
        <span
          key={bar}
          className={cn('h-[5px] w-[2.5px] rounded-full', active ? 'bg-primary' : 'bg-faint/50')}
          style={
            active ? { animation: `hud-bar 0.8s ease-in-out ${bar * 0.12}s infinite alternate` } : undefined
          }
        />
      ))}
    </span>
  );
}
