/*
 * Works out the colours of a voice's orb as CSS strings. With a voice id, a hash gives one hue,
 * and the whole palette is made of small turns from it with set saturation and lightness. Without
 * an id, a fixed blue palette is returned. Both fill the same interface, so whoever draws the orb
 * needn't know which one it got.
 */
import { fnv1a } from '@/common/text/hash.pure';

/** The colours of an orb. A list holds the stops of a gradient. */
export interface VoiceOrbPalette {
  /**
   * The three conic lists end with the colour they begin with, so that the circle closes without a
   * seam.
   */
  conicActive: readonly string[];
  conicIdle: readonly string[];
  conicConnecting: readonly string[];
  secondaryActive: readonly string[];
  secondaryIdle: readonly string[];
  depthLight: string;
  depthDark: string;
  depthMid: string;
  glowInner: string;
  glowOuter: string;
  ringColor: string;
  ringColorFaint: string;
  shadowPrimary: string;
  shadowLight: string;
  shadowIdle: string;
  shadowIdleLight: string;
}

/**
 * In degrees. The numbers 0, 1, 2 and 3 give the hues 0, 138, 275 and 53.
 */
const GOLDEN_ANGLE = 137.508;

/** Each voice has a hue of its own, always the same one; neighbouring numbers lie far apart on the wheel. */
const hueOfVoice = (voiceId: string) => Math.round(((fnv1a(voiceId) % 256) * GOLDEN_ANGLE) % 360);

export function voiceOrbColors(voiceId: string | undefined): VoiceOrbPalette {
  // An empty id counts as none.
  if (!voiceId) return BRAND;
  const hue = hueOfVoice(voiceId);
  // `turn` is in degrees and wraps: hue 350 with a turn of 20 gives 10. A turn backwards is
  // written as 320, not -40, since `%` would keep the minus sign.
  const colour = (turn: number, saturation: number, lightness: number, opacity?: number) => {
    const values = `${(hue + turn) % 360}, ${saturation}%, ${lightness}%`;
    return opacity === undefined ? `hsl(${values})` : `hsla(${values}, ${opacity})`;
  };
  // These three hide the helpers of the same names further down, which make the fixed blues; here
  // they follow the hue of the voice.
  const light = (opacity?: number) => colour(0, 72, 68, opacity);
  const deep = (opacity?: number) => colour(0, 78, 48, opacity);
  const mid = (opacity?: number) => colour(20, 74, 62, opacity);
  const conic = [light(), deep(), colour(40, 68, 72), colour(40, 62, 80), mid(), deep(), light()];
  return {
    conicActive: conic,
    conicIdle: conic,
    conicConnecting: [colour(0, 40, 35), colour(0, 50, 42), colour(320, 35, 30), colour(0, 40, 35)],
    secondaryActive: [
      'transparent 0%',
      light(0.7),
      deep(0.5),
      colour(40, 68, 76, 0.6),
      colour(40, 62, 68, 0.4),
      mid(0.7),
      light(0.7),
    ],
    secondaryIdle: [light(0.5), deep(0.35), colour(40, 68, 76, 0.45), light(0.5)],
    depthLight: colour(40, 62, 80, 0.5),
    depthDark: deep(0.4),
    depthMid: mid(0.3),
    glowInner: deep(0.35),
    glowOuter: mid(0.15),
    ringColor: mid(0.3),
    ringColorFaint: mid(0.15),
    shadowPrimary: deep(0.3),
    shadowLight: mid(0.35),
    shadowIdle: deep(0.15),
    shadowIdleLight: mid(0.1),
  };
}

const BLUES = ['#5cb9ff', '#0d81d1', '#91d5ff', '#bee5ff', '#359aff', '#0d81d1', '#5cb9ff'];
const light = (opacity: number) => `rgba(92, 185, 255, ${opacity})`;
const deep = (opacity: number) => `rgba(13, 129, 209, ${opacity})`;
const pale = (opacity: number) => `rgba(145, 213, 255, ${opacity})`;
const mid = (opacity: number) => `rgba(53, 154, 255, ${opacity})`;

/**
 * voiceOrbColors reads this only when called, so it may stand below it. The helpers must stand
 * above, because they run while this object is built.
 */
const BRAND: VoiceOrbPalette = {
  conicActive: BLUES,
  conicIdle: BLUES,
  conicConnecting: ['#1e5594', '#1a6bb8', '#1e4b7a', '#1e5594'],
  secondaryActive: [light(0.7), deep(0.5), pale(0.6), 'rgba(190, 229, 255, 0.4)', mid(0.7), light(0.7)],
  secondaryIdle: [light(0.5), deep(0.35), pale(0.45), light(0.5)],
  depthLight: 'rgba(190, 229, 255, 0.5)',
  depthDark: deep(0.4),
  depthMid: mid(0.3),
  glowInner: deep(0.35),
  glowOuter: mid(0.15),
  ringColor: mid(0.3),
  ringColorFaint: mid(0.15),
  shadowPrimary: deep(0.3),
  shadowLight: mid(0.35),
  shadowIdle: deep(0.15),
  shadowIdleLight: mid(0.1),
};
