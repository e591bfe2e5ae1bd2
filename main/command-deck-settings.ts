import type { DeckSettings } from '@/common/channels/shell';
import type { ConfigManager } from './config-manager';

type Config = Pick<ConfigManager, 'getConfig' | 'updateConfig'>;

/** What the owner chose for the command deck. Settings that can't be read count as none. */
export const savedDeckSettings = (config: Config): Promise<DeckSettings> =>
  config.getConfig().then(
    ({ commandDeck }) => commandDeck ?? {},
    () => ({}),
  );

/** Adds to what is saved, and answers all of it. */
export async function saveDeckSettings(config: Config, settings: DeckSettings): Promise<DeckSettings> {
  const commandDeck = { ...(await savedDeckSettings(config)), ...settings };
  await config.updateConfig({ commandDeck });
  return commandDeck;
}
