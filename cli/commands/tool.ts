/*
 * Lists the tools of this computer and runs one of them through the daemon's /tool routes. The
 * parameters and the file name are checked before the call, because the tool may already have
 * changed something by the time its answer is back. The answer is then printed, or, with --save,
 * its base64 `data` goes into a new file and the path is printed in its place.
 */
import { writeFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { command, type Group, misuse } from '@/cli/command';
import { lines, table } from '@/cli/print';
import { isRecord, parseRecord } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { messageOf } from '@/common/text/error-message.pure';

/**
 * A picture as text is of no use to whoever has to look at it. Agents that may write no files may still run this tool,
 * so it adds a picture and replaces nothing.
 */
function savePicture(result: unknown, file: string) {
  if (!isRecord(result) || typeof result.data !== 'string')
    throw misuse('This tool returned no picture, so there is nothing to save. Run it without --save.');
  const savedTo = resolve(file);
  try {
    // The flag wx makes creating the file and checking that it is new a single step, so a file
    // that appears in between isn't overwritten either. A missing folder isn't created but ends in
    // the message of its own error.
    writeFileSync(savedTo, Buffer.from(result.data, 'base64'), { flag: 'wx' });
  } catch (error) {
    const exists = (error as NodeJS.ErrnoException).code === 'EEXIST';
    throw misuse(exists ? `${savedTo} is there already. Name a new file.` : messageOf(error));
  }
  // JSON.stringify leaves out a property that is undefined, so the printed answer has the path
  // without the long base64 text.
  return { ...result, data: undefined, savedTo };
}

export const toolCommands: Group = {
  name: 'tool',
  about: 'the screen, mouse, keyboard, clipboard, browser and applications of this computer',
  guide: `These tools work on the owner's own computer, in front of their eyes. For files and commands use your own tools. The
owner is asked before whatever changes something or reads what is private; exit code 5 means that they haven't allowed
it: say what needs their approval, and why, in place of trying again.`,
  commands: [
    command({
      usage: 'tool list',
      about: 'The tools there are; with --json also the parameters they take',
      run: (_, { get }) => get('/tool/list'),
      print: (tools) =>
        table(
          tools.map(({ name, description }) => [name, description]),
          'This computer offers no tools.',
        ),
    }),
    command({
      usage: 'tool run <name>',
      about: 'Run one of them',
      options: {
        '--body <json>': 'its parameters as one JSON object',
        '--save <file>': 'write the picture it returns to this new file, such as screen.png',
      },
      async run(input, { post }) {
        const text = input.text('body') ?? '{}';
        const params = parseRecord(text);
        if (!params) throw misuse(`--body takes one JSON object, such as '{"path": "/tmp/a.txt"}'.`);
        const file = input.text('save');
        // Only the ending is checked, in any capitals: "shot.PNG" passes and "notes.txt" doesn't.
        if (file && !/\.(png|jpe?g|webp)$/i.test(file))
          throw misuse('--save takes the name of a new picture, such as screen.png.');
        const result = await post(to('/tool/:name', { name: input.need('name') }), params);
        return file ? savePicture(result, file) : result;
      },
      print: (result) => lines(typeof result === 'string' ? result : JSON.stringify(result, null, 2)),
    }),
  ],
};
