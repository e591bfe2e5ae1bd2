'use client';

import { type CSSProperties, useInsertionEffect } from 'react';
import { cn } from '@/src/components/kit/cn';
import { type VoiceOrbPalette, voiceOrbColors } from './orb-colors.pure';

export { ELEVENLABS_SUPPORTED_LANGUAGES } from './languages';

/**
 * VoiceOrbButton works out the state from its flags. "idle" stands for no conversation as well as
 * for a muted one.
 */
type VoiceOrbState = 'idle' | 'connecting' | 'listening' | 'speaking';
export type VoiceOrbSize = 'sm' | 'md' | 'lg';

/**
 * Pixels, except for `bars`, which is a count: `orb` and `glow` are diameters, `bar` is the full
 * height of a bar before its animation scales it.
 */
const SIZES = {
  sm: { orb: 48, glow: 72, bars: 3, bar: 10 },
  md: { orb: 64, glow: 96, bars: 5, bar: 14 },
  lg: { orb: 80, glow: 120, bars: 5, bar: 18 },
} as const;

/** Seconds for one turn of either gradient, one change of the spots, and one breath. */
const MOTION: Record<
  VoiceOrbState,
  { main: number; second: number; spots?: number; breath: number; grow: number }
> = {
  speaking: { main: 3, second: 2, spots: 2.5, breath: 1.5, grow: 1.06 },
  listening: { main: 8, second: 6, spots: 6, breath: 4, grow: 1.04 },
  connecting: { main: 4, second: 15, breath: 2, grow: 1.04 },
  idle: { main: 20, second: 15, breath: 6, grow: 1.02 },
};

/** The one control of the voice assistant. It moves as the conversation does, in the colours of its voice. */
function VoiceOrb({
  state,
  title,
  onClick,
  size = 'md',
  className,
  voiceId,
}: {
  state: VoiceOrbState;
  /** What a press does. */
  title: string;
  onClick: () => void;
  size?: VoiceOrbSize;
  className?: string;
  voiceId?: string;
}) {
  // The animations below go by name and do nothing until these keyframes are in the page.
  useVoiceStyles();
  const colours = voiceOrbColors(voiceId);
  const { orb, glow } = SIZES[size];
  // Decides between the lively and the resting look: full glow, the two rings, the stronger
  // shadow, the brighter second gradient and the drifting highlight all hang on it.
  const active = state === 'listening' || state === 'speaking';
  // `spots` is missing for connecting and idle, which keeps the spots of Depth still. `grow`
  // reaches the keyframes through the CSS variable --voice-orb-grow, so one voice-orb-breathe
  // serves all four states with different sizes of breath.
  const { main, second, spots, breath, grow } = MOTION[state];
  // The colours of the main gradient and the angle in degrees at which it starts. `as const` keeps
  // each pair a tuple; as a plain array both parts would have the type of either, and `conic.join`
  // would no longer compile.
  const [conic, from] = {
    speaking: [colours.conicActive, 0] as const,
    listening: [colours.conicActive, 0] as const,
    connecting: [colours.conicConnecting, 0] as const,
    idle: [colours.conicIdle, 140] as const,
  }[state];
  // A square box; the class rounded-full makes it a circle. The rings use it with 12 pixels more
  // for each step, so around an orb of 64 they measure 76 and 88.
  const round = (pixels: number): CSSProperties => ({ width: pixels, height: pixels });
  const shadow = active
    ? `0 4px 24px ${colours.shadowPrimary}, 0 0 12px ${colours.shadowLight}`
    : `0 2px 12px ${colours.shadowIdle}, 0 0 6px ${colours.shadowIdleLight}`;
  // Disabled while connecting, so a second press can't call onClick before the line is open. The
  // glow and the rings are larger than the button and are placed absolutely, which keeps them from
  // taking up room in the layout.
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      disabled={state === 'connecting'}
      onClick={onClick}
      className={cn('bm-focus relative grid shrink-0 place-items-center rounded-full', className)}
      style={round(orb)}
    >
      <span
        aria-hidden="true"
        className="absolute rounded-full blur-md transition-opacity duration-500"
        style={{
          ...round(glow),
          opacity: active ? 1 : state === 'connecting' ? 0.4 : 0,
          background: `radial-gradient(circle, ${colours.glowInner}, ${colours.glowOuter} 55%, transparent 72%)`,
          animation: active ? 'voice-orb-pulse 4s ease-in-out infinite' : undefined,
        }}
      />
      {active
        ? [colours.ringColor, colours.ringColorFaint].map((colour, index) => (
            <span
              key={colour}
              aria-hidden="true"
              className="absolute rounded-full border"
              style={{
                ...round(orb + 12 * (index + 1)),
                borderColor: colour,
                animation: `voice-orb-ring 3s ease-out ${index}s infinite backwards`,
              }}
            />
          ))
        : null}
      <span
        aria-hidden="true"
        className="relative block overflow-hidden rounded-full"
        style={
          {
            ...round(orb),
            boxShadow: shadow,
            '--voice-orb-grow': grow,
            animation: `voice-orb-breathe ${breath}s ease-in-out infinite`,
          } as CSSProperties
        }
      >
        <Turning seconds={main} gradient={`conic-gradient(from ${from}deg, ${conic.join(', ')})`} />
        <Turning
          seconds={second}
          back
          className="opacity-70 mix-blend-soft-light"
          gradient={`conic-gradient(${(active ? colours.secondaryActive : colours.secondaryIdle).join(', ')})`}
        />
        <Depth colours={colours} seconds={spots} />
        <span
          className="absolute inset-0 rounded-full"
          style={{
            background: 'radial-gradient(circle at 32% 26%, rgb(255 255 255 / 0.55), transparent 38%)',
            boxShadow: 'inset 0 0 0 1px rgb(255 255 255 / 0.18)',
            animation: active ? 'voice-orb-drift 5s ease-in-out infinite' : undefined,
          }}
        />
      </span>
      <Indicator state={state} size={size} />
    </button>
  );
}

/**
 * One gradient that turns without end. It reaches a little beyond the orb on all sides, so that
 * its blurred edge is cut off by the parent's overflow-hidden instead of showing as a pale rim.
 */
function Turning({
  gradient,
  seconds,
  back = false,
  className,
}: {
  gradient: string;
  seconds: number;
  /**
   * Turns the other way round. The second gradient uses it, so the two layers move against each
   * other.
   */
  back?: boolean;
  className?: string;
}) {
  return (
    <span
      className={cn('absolute -inset-1 rounded-full blur-[3px]', className)}
      style={{
        background: gradient,
        animation: `voice-orb-turn ${seconds}s linear infinite${back ? ' reverse' : ''}`,
      }}
    />
  );
}

/**
 * Three soft spots over the gradients, the first one listed on top. The layer is larger than the
 * orb so that its edge stays out of sight while it moves: for an orb of 64 pixels it is 76.8 wide
 * and stands out 6.4 on each side, while a shift of 6% moves it by only about 4.6.
 */
function Depth({ colours, seconds }: { colours: VoiceOrbPalette; seconds?: number }) {
  const { depthLight, depthDark, depthMid } = colours;
  return (
    <span
      className="absolute inset-[-10%]"
      style={{
        background: [
          `radial-gradient(circle at 70% 70%, ${depthDark}, transparent 45%)`,
          `radial-gradient(circle at 35% 65%, ${depthMid}, transparent 40%)`,
          `radial-gradient(circle at 60% 30%, ${depthLight}, transparent 45%)`,
        ].join(', '),
        animation: seconds ? `voice-orb-morph ${seconds}s ease-in-out infinite` : undefined,
      }}
    />
  );
}

/**
 * White dots that hop while connecting, and bars while somebody talks or is listened to. Each one
 * starts a little after its neighbour, which makes the wave. A bar of 14 pixels swings between 5.6
 * and 14 when speaking, and between 4.2 and 9.8 when listening, by the scales in the keyframes.
 */
function Indicator({ state, size }: { state: VoiceOrbState; size: VoiceOrbSize }) {
  if (state === 'idle') return null;
  // The number of bars follows the size, but there are three dots while connecting at any size.
  const { bars, bar } = SIZES[size];
  const connecting = state === 'connecting';
  const speaking = state === 'speaking';
  return (
    <span aria-hidden="true" className="absolute inset-0 flex items-center justify-center gap-[3px]">
      {Array.from({ length: connecting ? 3 : bars }, (_, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
          key={index}
          className="rounded-full bg-white"
          style={
            connecting
              ? {
                  width: 4,
                  height: 4,
                  animation: `voice-orb-bounce 1.2s ease-in-out ${index * 0.2}s infinite`,
                }
              : {
                  width: 3,
                  height: bar,
                  animation: speaking
                    ? `voice-orb-speak 0.6s ease-in-out ${index * 0.08}s infinite alternate`
                    : `voice-orb-listen 1.5s ease-in-out ${index * 0.15}s infinite alternate`,
                }
          }
        />
      ))}
    </span>
  );
}

/**
 * The keys are the very words that are shown, so a new word for the state needs its colour here
 * too.
 */
const LABEL = {
  Muted: 'text-warning',
  Speaking: 'text-teal-700 dark:text-teal-300',
  Listening: 'text-cyan-700 dark:text-cyan-300',
};

/** The orb with the state of the conversation in a word. */
export function VoiceOrbButton({
  isConnecting,
  isConnected,
  isSpeaking,
  micMuted = false,
  onClick,
  size,
  voiceId,
}: {
  isConnecting: boolean;
  isConnected: boolean;
  isSpeaking: boolean;
  micMuted?: boolean;
  onClick: () => void;
  size?: VoiceOrbSize;
  voiceId?: string;
}) {
  const live = isSpeaking ? 'speaking' : 'listening';
  // Connecting goes before everything else, and a muted microphone before speaking. With
  // isConnected, micMuted and isSpeaking all true, the orb is idle and the word is "Muted", yet
  // the title still says that a click ends the session, because `press` looks at isConnected
  // alone.
  const state = isConnecting ? 'connecting' : isConnected && !micMuted ? live : 'idle';
  // A muted conversation looks at rest, and goes on.
  const press = isConnected ? 'Click to end voice session' : 'Start voice conversation';
  const label = micMuted ? 'Muted' : isSpeaking ? 'Speaking' : 'Listening';
  return (
    <div className="flex flex-col items-center gap-5">
      <VoiceOrb
        state={state}
        title={isConnecting ? 'Connecting...' : press}
        onClick={onClick}
        size={size}
        voiceId={voiceId}
      />
      {isConnected ? (
        <span role="status" className={cn('font-medium text-2xs uppercase tracking-wider', LABEL[label])}>
          {label}
        </span>
      ) : null}
    </div>
  );
}

/**
 * Keyframes without a start or an end take the element's own style there, so the endless ones come
 * back to where they began without a jump. voice-bubble-in is for the rows in voice-panel.tsx, not
 * for the orb.
 */
const STYLES = `
@keyframes voice-orb-turn { to { transform: rotate(360deg) } }
@keyframes voice-orb-pulse { 50% { opacity: 0.7; transform: scale(1.08) } }
@keyframes voice-orb-ring { from { transform: scale(1); opacity: 1 } to { transform: scale(1.4); opacity: 0 } }
@keyframes voice-orb-breathe { 50% { transform: scale(var(--voice-orb-grow)) } }
@keyframes voice-orb-morph { 33% { transform: translate(6%, -5%) scale(1.1) } 66% { transform: translate(-5%, 6%) } }
@keyframes voice-orb-drift { 50% { transform: translate(6%, 5%) } }
@keyframes voice-orb-bounce { 0%, 60%, 100% { transform: none } 30% { transform: translateY(-4px) } }
@keyframes voice-orb-speak { from { transform: scaleY(0.4) } to { transform: scaleY(1) } }
@keyframes voice-orb-listen { from { transform: scaleY(0.3); opacity: 0.5 } to { transform: scaleY(0.7); opacity: 0.9 } }
@keyframes voice-bubble-in { from { opacity: 0; transform: translateY(8px) scale(0.96) } }
`;

/** What moves in a conversation is written once into the page, by whoever is drawn first. */
export function useVoiceStyles(): void {
  // Runs before the browser paints and before layout effects, so the keyframes are there when the
  // first animation needs them. It doesn't run on the server, where there is no document.
  useInsertionEffect(() => {
    // The id is what keeps it to one element, however many orbs and panels call this. Nothing
    // removes the element when a component goes, since others may still be using it.
    if (document.getElementById('voice-orb-styles')) return;
    const element = Object.assign(document.createElement('style'), { id: 'voice-orb-styles' });
    element.textContent = STYLES;
    document.head.append(element);
  }, []);
}
