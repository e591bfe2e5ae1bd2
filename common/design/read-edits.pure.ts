import { isRecord } from '@/common/daemon/json.pure';
import type { DesignEdit } from './frame-messages';

const MAX_EDITS_PER_FILE = 500;
const ADDRESS = /^\d*(?:\.\d+)*$/;
const NAME = /^[a-z][a-z\d-]*$/i;
/** Half a style or half a sentence would be written over the whole one, so what is longer isn't taken at all. */
const MAX_EDIT_TEXT = 20_000;

/**
 * The changes that a framed page reports. They end up in the owner's files, so whatever hasn't exactly their shape is
 * dropped and nothing is guessed.
 */
export function readEdits(value: unknown): DesignEdit[] {
  if (!Array.isArray(value)) return [];
  return value.slice(0, MAX_EDITS_PER_FILE).flatMap((entry) => {
    if (!isRecord(entry)) return [];
    const { nodeId, tag, originalText, style, text } = entry;
    if (typeof nodeId !== 'string' || !ADDRESS.test(nodeId)) return [];
    if (typeof tag !== 'string' || !NAME.test(tag)) return [];
    const attrs = Object.entries(isRecord(entry.attrs) ? entry.attrs : {}).filter(
      (pair): pair is [string, string] => NAME.test(pair[0]) && typeof pair[1] === 'string',
    );
    if ([style, text, ...attrs.map(([, content]) => content)].some(isTooLong)) return [];
    const changes = {
      ...(typeof style === 'string' && { style }),
      ...(typeof text === 'string' && { text }),
      ...(attrs.length > 0 && {
        attrs: Object.fromEntries(attrs.map(([name, content]) => [name.toLowerCase(), content])),
      }),
    };
    if (Object.keys(changes).length === 0) return [];
    const fingerprint = typeof originalText === 'string' ? originalText.slice(0, 200) : null;
    return [{ nodeId, tag: tag.toLowerCase(), originalText: fingerprint, ...changes }];
  });
}

const isTooLong = (value: unknown) => typeof value === 'string' && value.length > MAX_EDIT_TEXT;
