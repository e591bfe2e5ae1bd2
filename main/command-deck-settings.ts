import type { DeckSettings } from '@/common/channels/shell';
import { serialQueue } from '@/system/serial-queue';
import type { ConfigManager } from './config-manager';

type Config = Pick<ConfigManager, 'getConfig' | 'updateConfig'>;

/** What the owner chose for the command deck. Settings that can't be read count as none. */
export const savedDeckSettings = (config: Config): Promise<DeckSettings> =>
  config.getConfig().then(
    ({ commandDeck }) => commandDeck ?? {},
    () => ({}),
  );

const oneAtATime = serialQueue();

/** Adds to what is saved, and answers all of it. Of two who add at once, neither takes back what the other added. */
export const saveDeckSettings = (config: Config, settings: DeckSettings): Promise<DeckSettings> =>
  oneAtATime('settings', async () => {
    const commandDeck = { ...(await savedDeckSettings(config)), ...settings };
    await config.updateConfig({ commandDeck });
    return commandDeck;
  });
