import { command, type Group, misuse } from '@/cli/command';
import { lines } from '@/cli/print';

interface TeammateResult {
  ok?: boolean;
  exitCode?: number | null;
  output?: string;
  error?: string;
}

export const agent: Group = {
  name: 'agent',
  about: 'send another agent to look at something and report',
  commands: [
    command<TeammateResult>({
      usage: 'agent spawn <agent> <question...>',
      about: 'Have another agent find something out; it can read and changes nothing',
      options: {
        '--read-only': 'needed: work that changes something is filed as a subtask',
        '--instructions <text>': 'what to focus on',
        '--model <model>': "another model than the agent's own",
      },
      run: async (input, { post, place }) => {
        if (!input.has('read-only'))
          throw misuse(
            'Say --read-only: another agent may only look. Work that changes something is a subtask (`brimlet task subtask add`).',
          );
        return post('/agents/spawn', {
          agent: input.need('agent'),
          task: input.need('question'),
          instructions: input.text('instructions'),
          model: input.text('model'),
          cwd: place.cwd,
          projectId: place.projectId,
          readOnly: true,
        });
      },
      print: ({ output, error }) => lines(output, error),
      exitCode: ({ exitCode }) => (exitCode ? 1 : 0),
    }),
  ],
};
