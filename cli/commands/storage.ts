/*
 * Creates a project's storage and lists, uploads, moves and deletes the files in it. Every command
 * builds its address with `inProject` and so needs a selected project. An upload is read from this
 * computer, checked by `read` and sent as base64 text inside the request. Files are named by their
 * keys, and a key travels as data beside the address, not as a part of it.
 */
import { readFileSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { command, type Group, misuse } from '@/cli/command';
import { table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { ProjectStorage, StoredObject, StoredObjects } from '@/common/records/stored-object';
import { formatFileSize } from '@/common/text/byte-size.pure';
import { inProject } from './project';

/**
 * 8,388,608 bytes. A file of exactly this size still passes, and as base64 it grows by a third, to
 * 11,184,812 characters.
 */
const MAX_BYTES = 8 * 1024 * 1024;

/**
 * The size is taken from the file's entry before the content is read, so a huge file is refused
 * without being loaded. A folder gets the same refusal as a missing file.
 */
function read(path: string): Buffer {
  const stat = statSync(path, { throwIfNoEntry: false });
  if (!stat?.isFile()) throw misuse(`There is no file "${path}".`);
  if (stat.size > MAX_BYTES)
    throw misuse(`"${path}" is larger than 8 MB. Make it smaller, or have the app's own code store it.`);
  return readFileSync(path);
}

export const storage: Group = {
  name: 'storage',
  about: "the files that the project's apps keep: pictures, documents, uploads",
  guide: `Put media here and use it in the apps by the address you get. A file's key reads like a path, such as
\`products/cup.png\`. One that is stored under a key that is taken replaces what was there.`,
  commands: [
    command({
      usage: 'storage create',
      about: 'Make sure that the project has its storage',
      reads: ProjectStorage,
      only: 'builder',
      run: (_, desk) => desk.post(to('/projects/:projectId/storage', inProject(desk))),
      print: ({ bucket }) => `The storage "${bucket}" is there.`,
    }),
    command({
      usage: 'storage list',
      about: 'All files with their addresses',
      reads: StoredObjects,
      run: (_, desk) => desk.get(to('/projects/:projectId/storage/hierarchy', inProject(desk))),
      // The key comes first, since `storage move` and `storage delete` ask for it.
      print: ({ files }) =>
        table(
          files.map(({ key, size, url }) => [key, formatFileSize(size), url]),
          'No files are stored yet.',
        ),
    }),
    command({
      usage: 'storage put <file>',
      about: 'Store a file of this computer and get its address',
      reads: StoredObject,
      only: 'builder',
      options: {
        '--folder <path>': 'where it belongs, such as products',
        '--name <name>': 'another name than it has here',
      },
      run(input, desk) {
        const path = input.need('file');
        // Without `--name` only the last part of the path is kept: `pictures/cup.png` is sent as
        // `cup.png`. The local folders don't carry over; `--folder` names the one in the storage.
        // A refusal by `read` comes before the request.
        return desk.post(to('/projects/:projectId/storage/upload', inProject(desk)), {
          filename: input.text('name') ?? basename(path),
          folder: input.text('folder'),
          dataBase64: read(path).toString('base64'),
        });
      },
      // The key is taken from the answer, not put together here, so it is the one to use in later
      // commands.
      print: ({ key, url }) => `Stored as ${key}:\n${url}`,
    }),
    command({
      usage: 'storage move <key> <new-key>',
      about: 'Give a file another key',
      reads: StoredObject,
      only: 'builder',
      // Both keys are required, and both stand in the body, so the slashes in them need no care in
      // the address.
      run: (input, desk) =>
        desk.patch(to('/projects/:projectId/storage/object', inProject(desk)), {
          oldKey: input.need('key'),
          newKey: input.need('new-key'),
        }),
      print: ({ key }) => `It is ${key} now.`,
    }),
    command<unknown>({
      usage: 'storage delete <key>',
      about: 'Delete a file; it cannot be undone',
      only: 'builder',
      // The deletion is sent at once, without asking back. `print` makes no use of the answer,
      // which is why its type is `unknown`.
      run: (input, desk) =>
        desk.remove(to('/projects/:projectId/storage/object', inProject(desk)), { key: input.need('key') }),
      print: () => 'Deleted.',
    }),
  ],
};
