import { firstText, isRecord } from '@/common/daemon/json.pure';
import { roleFromName } from '@/common/design/brand.pure';
import type { ColorCandidate, FigImportResult } from '@/common/design/design-records';

/**
 * Which colours and fonts of a design file may be its brand's. How often one is used is the only thing a file says about
 * that: the brand's colour is the one on forty buttons.
 */

const MAX_COLORS = 24;
const MAX_FONTS = 8;
const MIN_OPACITY = 0.2;
const [NEAR_BLACK, NEAR_WHITE] = [0.04, 0.97];

const number = (value: unknown, otherwise: number) =>
  typeof value === 'number' && !Number.isNaN(value) ? value : otherwise;
const CHANNELS = ['r', 'g', 'b'] as const;

export const hexOf = (color: { r?: unknown; g?: unknown; b?: unknown }): string =>
  `#${CHANNELS.map((channel) =>
    Math.round(Math.min(Math.max(number(color[channel], 0), 0), 1) * 255)
      .toString(16)
      .padStart(2, '0'),
  ).join('')}`.toUpperCase();

/** Backgrounds, shadows and what nobody sees are no brand. */
function isOffered(paint: unknown): paint is { color: Record<string, unknown> } {
  if (!isRecord(paint) || !isRecord(paint.color)) return false;
  const { type = 'SOLID', visible, opacity, color } = paint;
  if (visible === false || type !== 'SOLID') return false;
  if (number(opacity, 1) < MIN_OPACITY || number(color.a, 1) < MIN_OPACITY) return false;
  const mean = CHANNELS.reduce((sum, channel) => sum + number(color[channel], 0), 0) / 3;
  return mean > NEAR_BLACK && mean < NEAR_WHITE;
}

/** The layers come out of a foreign file: nothing in them is sure. */
export function candidatesFrom(
  document: { nodes?: unknown } | undefined,
): Pick<FigImportResult, 'colors' | 'fonts'> {
  const colors = new Map<string, ColorCandidate>();
  const fonts = new Map<string, number>();
  const layers = Array.isArray(document?.nodes) ? document.nodes.filter(isRecord) : [];
  for (const { name: named, fontName, fillPaints } of layers) {
    const name = firstText(named) ?? '';
    const family = isRecord(fontName) ? firstText(fontName.family) : undefined;
    if (family) fonts.set(family, (fonts.get(family) ?? 0) + 1);
    const role = roleFromName(name);
    for (const { color } of Array.isArray(fillPaints) ? fillPaints.filter(isOffered) : []) {
      const hex = hexOf(color);
      const known = colors.get(hex);
      if (!known) {
        colors.set(hex, { hex, uses: 1, role, name: name || hex });
        continue;
      }
      known.uses += 1;
      if (!known.role && role) Object.assign(known, { role, name });
    }
  }
  const byUse = (one: ColorCandidate, other: ColorCandidate) =>
    other.uses - one.uses || Number(Boolean(other.role)) - Number(Boolean(one.role));
  return {
    colors: [...colors.values()].sort(byUse).slice(0, MAX_COLORS),
    fonts: [...fonts]
      .sort(([, one], [, other]) => other - one)
      .slice(0, MAX_FONTS)
      .map(([family]) => family),
  };
}
