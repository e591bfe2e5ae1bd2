/*
 * Lists, reads, sets and deletes the variables of a published app, all through the daemon. Each
 * command takes the same two options, which one helper turns into the app and the environment that
 * are meant. Setting and deleting return only the key, so a value appears in the clear in the
 * output of `env get` alone.
 */
import { type CommandInput, command, type Desk, type Group } from '@/cli/command';
import { facts, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { AppVariable, AppVariableValue } from '@/common/records/app-variable';
import { listOf } from '@/common/records/schema';
import { inProject } from './project';

/**
 * One object for all four commands, since `meant` reads exactly these two options for each of
 * them.
 */
const OPTIONS = {
  '--app <id>': "another app than this folder's; without either it is the project's main app",
  '--environment <word>': 'production, preview or development',
};

/**
 * A named app wins over the one of the folder. With `--app shop` in the folder of another app,
 * `shop` is meant. Both fields can be undefined, and are passed on that way.
 */
const meant = (input: CommandInput, { place }: Desk) => ({
  webAppId: input.text('app') ?? place.appId,
  environment: input.text('environment'),
});

export const env: Group = {
  name: 'env',
  about: 'the variables that a published app is configured with',
  guide: `These are the cloud's, for the app as it is published. A new value holds from the next time the app is published.
On this computer the app reads the \`.env\` files in its folder.

Values are listed masked. To see one in the clear or to delete one, the owner is asked. You rarely need to: code reads a
variable by its name. Never write a value into code, a task or a message.`,
  commands: [
    command({
      usage: 'env list',
      about: 'All variables, their values masked',
      options: OPTIONS,
      reads: listOf(AppVariable),
      run: (input, desk) => desk.get(to('/projects/:projectId/env', inProject(desk)), meant(input, desk)),
      // The third cell is filled only when preview has a value of its own and a mask for it came
      // along; otherwise the masked value stands alone.
      print: (variables) =>
        table(
          variables.map(({ key, masked, previewMasked, hasPreviewOverride }) => [
            key,
            masked,
            hasPreviewOverride && previewMasked ? `preview: ${previewMasked}` : undefined,
          ]),
          'No variable is set.',
        ),
    }),
    command({
      usage: 'env get <key>',
      about: 'One value in the clear, once the owner allows it',
      options: OPTIONS,
      reads: AppVariableValue,
      // The key is part of the path, while app and environment go beside it as parameters.
      run: (input, desk) =>
        desk.get(
          to('/projects/:projectId/env/:key', { ...inProject(desk), key: input.need('key') }),
          meant(input, desk),
        ),
      // With an override both values are shown, each by its name. Otherwise `??` lets an empty
      // string through as a value that is set; only null or undefined counts as not set.
      print: ({ value, previewValue, hasPreviewOverride }) =>
        hasPreviewOverride ? facts({ value, preview: previewValue }) : (value ?? 'This variable is not set.'),
    }),
    command<{ key: string }>({
      usage: 'env set <key> <value>',
      about: 'Set a variable; quote a value with spaces',
      only: 'builder',
      options: OPTIONS,
      // Both words are required, and a missing one ends the command before anything is sent.
      async run(input, desk) {
        const key = input.need('key');
        const { webAppId, environment } = meant(input, desk);
        // The route takes a list, so the one variable is wrapped in it. The environment goes into
        // the entry and not beside it: `--environment preview` becomes `target: ['preview']`, and
        // without the option the target is undefined.
        const envs = [{ key, value: input.need('value'), target: environment ? [environment] : undefined }];
        await desk.post(to('/projects/:projectId/env', inProject(desk)), { webAppId, envs });
        return { key };
      },
      print: ({ key }) => `${key} is set. It holds from the next time the app is published.`,
    }),
    command<{ key: string }>({
      usage: 'env delete <key>',
      about: 'Delete a variable, once the owner allows it',
      only: 'builder',
      options: OPTIONS,
      // The key is read once, for the path and for the message. The message comes only after the
      // request has succeeded, since a refusal throws at the `await`.
      async run(input, desk) {
        const key = input.need('key');
        await desk.remove(
          to('/projects/:projectId/env/:key', { ...inProject(desk), key }),
          meant(input, desk),
        );
        return { key };
      },
      print: ({ key }) => `${key} is deleted.`,
    }),
  ],
};
