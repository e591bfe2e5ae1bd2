/*
 * Shows how payments are set up for a project and lists its newest payment records. Both commands
 * only send get requests below the selected project's address. The kind of record is checked
 * against `KINDS` before it becomes a part of that address.
 */
import { command, type Group, misuse } from '@/cli/command';
import { recordTable, table } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { PaymentOverview } from '@/common/records/payments';
import { AnyRow, listOf } from '@/common/records/schema';
import { inProject } from './project';

/**
 * Serves the help text, the check and the message of the refusal, so a kind added here turns up in
 * all three.
 */
const KINDS = ['payments', 'products', 'customers', 'subscriptions', 'invoices', 'webhooks', 'methods'];

export const payments: Group = {
  name: 'payments',
  about: "what the project's apps took from their customers",
  guide: `Reading only: the owner turns payments on, and real charges too. Amounts are in the smallest coin of their currency, so
1250 is 12.50 euros and 1250 yen. Times are seconds since 1970.`,
  commands: [
    command({
      usage: 'payments status',
      about: 'Where test or real charges are made',
      reads: PaymentOverview,
      run: (_, desk) => desk.get(to('/projects/:projectId/payments/overview', inProject(desk))),
      // `environments` is an object keyed by name; each entry becomes one row.
      print: ({ environments }) =>
        table(
          Object.entries(environments).map(([name, { mode, ready }]) => [
            name,
            mode,
            ready ? 'ready' : 'setup needed',
          ]),
          'Payments are not set up.',
        ),
    }),
    command({
      usage: 'payments list [kind]',
      about: `The newest records: ${KINDS.join(', ')}`,
      reads: listOf(AnyRow),
      options: { '--live': 'of real charges; without it of test ones' },
      run(input, desk) {
        // Without a kind the command lists `payments`, which must therefore stay in `KINDS`.
        const kind = input.text('kind') ?? 'payments';
        if (!KINDS.includes(kind)) throw misuse(`There are no "${kind}". Known are: ${KINDS.join(', ')}.`);
        // The mode is sent in either case: real charges are listed only with `--live`, and leaving
        // it out asks for `test`.
        return desk.get(to('/projects/:projectId/payments/resources/:kind', { ...inProject(desk), kind }), {
          mode: input.has('live') ? 'live' : 'test',
        });
      },
      print: (rows) => recordTable(rows, 'There are none yet.'),
    }),
  ],
};
