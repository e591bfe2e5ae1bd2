/*
 * Shows where each app of the project can be opened. The live and preview addresses come with the
 * app records, the local one is looked up for each app.
 */
import { command, type Group } from '@/cli/command';
import { table } from '@/cli/print';
import type { AppRecord } from '@/common/records/app';
import { localUrlOf, readProjectApps } from './project';

type Addresses = Pick<AppRecord, 'id' | 'name' | 'productionUrl' | 'previewUrl'> & { localUrl?: string };

export const urls: Group = {
  name: 'urls',
  about: "where the project's apps can be opened",
  commands: [
    command<Addresses[]>({
      usage: 'urls',
      about: "Where the project's apps can be opened: live, as a preview, and on this computer",
      async run(_, desk) {
        const apps = await readProjectApps(desk);
        // The lookups run side by side and the order of the apps is kept; if one of them rejects,
        // the whole command fails.
        return Promise.all(
          apps.map(async ({ id, name, productionUrl, previewUrl }) => {
            return { id, name, productionUrl, previewUrl, localUrl: await localUrlOf(desk, id) };
          }),
        );
      },
      print: (apps) =>
        table(
          apps.flatMap(({ name, productionUrl, previewUrl, localUrl }) => {
            const places = { live: productionUrl, preview: previewUrl, here: localUrl };
            // An app with a live and a local address gets two rows, one with none gets a single
            // "nowhere yet".
            const known = Object.entries(places).filter(([, url]) => url);
            return known.length > 0
              ? known.map(([place, url]) => [name, place, url])
              : [[name, 'nowhere yet']];
          }),
          'This project has no app yet.',
        ),
    }),
  ],
};
