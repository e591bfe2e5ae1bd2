import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';
import { asList, isRecord } from './adapter-shared.pure';

/**
 * Models that a tool named while it worked, for tools that have no command to list them. This is an
 * observation, not a catalogue: nobody announces a change of plan, so a list can be too short.
 */
export interface ObservedModelList {
  /** In the order first seen. */
  models: string[];
  /** ISO time of the observation. */
  at: string;
}

const file = () => brimletFile('observed-models.json');

export async function observedModels(agentId: string): Promise<ObservedModelList | null> {
  return listIn(await readJsonFile(file()), agentId);
}

function listIn(store: unknown, agentId: string): ObservedModelList | null {
  const entry = isRecord(store) && Object.hasOwn(store, agentId) ? store[agentId] : undefined;
  if (!isRecord(entry) || !Array.isArray(entry.models)) return null;
  return { models: cleaned(entry.models), at: String(entry.at ?? '') };
}

/**
 * Keeps what a run reported; true when that was news. Nothing reported is a field that couldn't be read,
 * never an account without models. The same list comes with every turn and costs one look into the file.
 */
export async function rememberObservedModels(agentId: string, models: readonly unknown[]): Promise<boolean> {
  const seen = cleaned(models);
  if (seen.length === 0) return false;
  try {
    const known = (await observedModels(agentId))?.models;
    if (known && known.length === seen.length && known.every((model, i) => model === seen[i])) return false;
    await updateJsonFile(file(), (store) => ({
      ...(isRecord(store) ? store : {}),
      [agentId]: { models: seen, at: new Date().toISOString() },
    }));
    return true;
  } catch (error) {
    console.warn(`[Brimlet Code] Could not store observed models for ${agentId}:`, error);
    return false;
  }
}

const cleaned = (models: readonly unknown[]): string[] => [
  ...new Set(
    asList(models)
      .filter((model): model is string => typeof model === 'string')
      .map((model) => model.trim())
      .filter((model) => model !== ''),
  ),
];
