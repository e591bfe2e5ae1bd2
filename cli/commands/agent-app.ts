/*
 * Starts new parts of an AI agent app by asking the daemon to scaffold them. A command finds the
 * app with `meantApp`, posts names and texts to a route of that app, and leaves the ScaffoldResult
 * to the shared `ending`, which makes a sentence and an exit code of it. The files themselves are
 * not written here.
 */
import { command, type Group } from '@/cli/command';
import { lines } from '@/cli/print';
import type { ScaffoldResult } from '@/common/apps/scaffold-result';
import { to } from '@/common/daemon/routes';
import { meantApp } from './deploy';

const APP = { '--app <id>': "another app than this folder's" };

/**
 * Spread into each command, so that a result reads the same everywhere. The order counts: a
 * written file comes before any reason for skipping.
 */
const ending = {
  print: ({ written, skipped, path, detail }: ScaffoldResult) => {
    if (written) return `Wrote ${path}. Now give it its substance.`;
    if (skipped === 'no-plan') return 'This channel needs no file.';
    // For a reason other than 'already-exists' the first argument is false, which leaves `detail`
    // to tell what happened.
    return lines(skipped === 'already-exists' && 'It is there already; nothing was changed.', detail);
  },
  // Running the same command twice is no failure: 'already-exists' gives 0, as does 'no-plan'. Any
  // other skip gives 1.
  exitCode: ({ written, skipped }: ScaffoldResult) =>
    written || skipped === 'already-exists' || skipped === 'no-plan' ? 0 : 1,
};

export const agentApp: Group = {
  name: 'agent-app',
  about: 'begin a new part of an app that is an AI agent: a channel, a subagent, a schedule, its memory',
  guide: `Each command writes a valid start into the folder of the app, where the framework finds it at once, and never over a
file that is there. What the part really does, you write.`,
  commands: [
    command({
      usage: 'agent-app channel add <channel>',
      about: 'The file through which people reach it on a channel, such as telegram',
      only: 'builder',
      options: APP,
      async run(input, desk) {
        // Both names belong to the address, so this post has no body, unlike the ones below.
        const names = { appId: await meantApp(input, desk), channelId: input.need('channel') };
        return desk.post(to('/apps/:appId/channels/:channelId/scaffold', names));
      },
      ...ending,
    }),
    command({
      usage: 'agent-app subagent add <id> <description...>',
      about: 'A specialist; the description says when work is handed to it',
      only: 'builder',
      options: APP,
      run: async (input, desk) =>
        desk.post(to('/apps/:appId/subagents', { appId: await meantApp(input, desk) }), {
          id: input.need('id'),
          description: input.need('description'),
        }),
      ...ending,
    }),
    command({
      usage: 'agent-app schedule add <id> <cron> <prompt...>',
      about: 'Work it does by itself, at times such as "0 9 * * *" (UTC)',
      only: 'builder',
      options: APP,
      run: async (input, desk) =>
        desk.post(to('/apps/:appId/schedules', { appId: await meantApp(input, desk) }), {
          id: input.need('id'),
          cron: input.need('cron'),
          prompt: input.need('prompt'),
        }),
      ...ending,
    }),
    command({
      usage: 'agent-app memory add <description...>',
      about: 'What it remembers from one conversation to the next',
      only: 'builder',
      options: { ...APP, '--backend <word>': "file, or db for the project's database; file when left out" },
      // The default is settled here: without --backend the word 'file' is sent. Another word goes
      // out as typed.
      run: async (input, desk) =>
        desk.post(to('/apps/:appId/memory', { appId: await meantApp(input, desk) }), {
          description: input.need('description'),
          backend: input.text('backend') ?? 'file',
        }),
      ...ending,
    }),
  ],
};
