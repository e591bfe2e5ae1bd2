import type { AgentModelOption } from '@/common/agents/detection';
import { anyText, asList, isRecord, numberIn, present, proseIn } from './adapter-shared.pure';

/**
 * Reading the lists that agent tools print. Prose never becomes a model: an answer in a new format gives
 * nothing, and the picker then falls back to its own catalogue.
 */

/** One bare id per line: `provider/model`. */
export function parseTokenLines(output: string): AgentModelOption[] {
  const ids = output.split(/\r?\n/).map((line) => line.trim());
  return [...new Set(ids)]
    .filter((id) => id !== '' && !/\s/.test(id))
    .map((id) => {
      const slash = id.indexOf('/');
      return slash > 0
        ? { value: id, label: id.slice(slash + 1), group: id.slice(0, slash) }
        : { value: id, label: id };
    });
}

/** Rows of `<id> - <Label>` between a heading and a hint. Ids can carry settings: `opus[context=1m]`. */
export function parseLabeledLines(output: string): AgentModelOption[] {
  const options = new Map<string, AgentModelOption>();
  for (const line of output.split(/\r?\n/)) {
    const [, value = '', label = ''] = /^(\S+)\s+-\s+(.*)$/.exec(line.trim()) ?? [];
    if (/^[a-z\d][\w.\-/[\]=,]*$/i.test(value) && !options.has(value)) options.set(value, { value, label });
  }
  return [...options.values()];
}

/** A JSON catalogue with names, descriptions and the efforts of every model. */
export function parseCodexCatalog(output: string): AgentModelOption[] {
  let catalog: unknown;
  try {
    catalog = JSON.parse(output);
  } catch {
    return [];
  }
  const models = isRecord(catalog) ? asList(catalog.models).filter(isRecord) : [];
  return (
    models
      // Only this exact word: a marker of a later version should rather hide a model than expose it.
      .filter((model) => typeof model.slug === 'string' && model.visibility === 'list')
      .sort((a, b) => priority(a.priority) - priority(b.priority))
      .map((model) => {
        const efforts = asList(model.supported_reasoning_levels)
          .map((level) => (isRecord(level) ? anyText(level.effort) : undefined))
          .filter((effort) => effort !== undefined);
        const value = String(model.slug);
        return present({
          value,
          label: proseIn(model.display_name) ?? value,
          description: proseIn(model.description),
          efforts: efforts.length > 0 ? efforts : undefined,
        });
      })
  );
}

const priority = (value: unknown): number => numberIn(value) ?? Number.MAX_VALUE;
