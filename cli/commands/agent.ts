/*
 * Hands work to another agent through the daemon and prints its report. `agent run` gives a task
 * to a role and is for managers, while `agent spawn` puts a question to an agent that may only
 * look. Both send the caller's folder and project along, and both turn the WorkResult into text
 * and an exit code in the same way.
 */
import { command, type Group, misuse } from '@/cli/command';
import { lines } from '@/cli/print';
import type { WorkResult } from '@/common/daemon/routes/agents';

const showResult = ({ output, error }: WorkResult) => lines(output, error);
/**
 * Any code other than 0 becomes 1, so 137 gives 1 too. A result without a code counts as success.
 */
const exitCodeOf = ({ exitCode }: WorkResult) => (exitCode ? 1 : 0);

export const agent: Group = {
  name: 'agent',
  about: 'send another agent to look at something and report',
  commands: [
    command({
      usage: 'agent run <role> <task...>',
      about: 'Have a teammate do something at once, outside of any plan',
      only: 'manager',
      acts: true,
      options: { '--model <model>': "another model than the teammate's own" },
      run: (input, { post, place }) =>
        post('/agents/run', {
          role: input.need('role'),
          task: input.need('task'),
          model: input.text('model'),
          cwd: place.cwd,
          projectId: place.projectId,
        }),
      print: showResult,
      exitCode: exitCodeOf,
    }),
    command({
      usage: 'agent spawn <agent> <question...>',
      about: 'Have another agent find something out; it can read and changes nothing',
      options: {
        '--read-only': 'needed: work that changes something is filed as a subtask',
        '--instructions <text>': 'what to focus on',
        '--model <model>': "another model than the agent's own",
      },
      // Without the flag nothing is posted. Past this check `readOnly` is a fixed true, so no
      // request of this command goes out without it. The question travels as `task`, the field
      // that `agent run` uses too.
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
      print: showResult,
      exitCode: exitCodeOf,
    }),
  ],
};
