'use client';

import { Lock, Shield } from 'lucide-react';
import { type ReactNode, useMemo } from 'react';
import { gatedAction } from '@/common/daemon/gated-actions.pure';
import type { AuthorityReport } from '@/common/daemon/routes/account';
import { roleMeta } from '@/common/tasks/roles.pure';
import { plural } from '@/common/text/title-case.pure';
import { approvalTitle } from '@/src/components/approvals/approval-decision.pure';
import { cn, Modal, Mono, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * Taken from the report's own type, so a change to the route's roles shows up here when types are
 * checked.
 */
type RoleRules = AuthorityReport['roles'][0];

/** Who hands out work, who goes live, who changes files, who only reads. */
const rank = ({ delegate, ship, fs }: RoleRules) => (delegate ? 0 : ship ? 1 : fs === 'read-only' ? 3 : 2);

/**
 * Turns the report into what the dialog shows. Roles are ordered by rank, then by id: one that
 * both delegates and ships ranks 0, because delegate is tested first. The report's own arrays are
 * never sorted in place, since they belong to the fetched data.
 */
export function readAuthority({ roles, gated, alwaysAsk }: Omit<AuthorityReport, 'unknownRole'>) {
  const head = `${plural(roles.length, 'role')}. ${
    gated.length === 1 ? '1 action stops and asks' : `${gated.length} actions stop and ask`
  } you first`;
  // The summary says "of them", which relies on every action in alwaysAsk being in gated as well.
  const still = alwaysAsk.length;
  // The two action lists never overlap. With gated a, b, c and alwaysAsk b, always is b,
  // unlessAuto is a and c, and the summary says that 3 actions stop and ask, 1 of them even after
  // “just do it”.
  return {
    roles: roles.toSorted((a, b) => rank(a) - rank(b) || a.id.localeCompare(b.id)),
    always: [...alwaysAsk].sort(),
    unlessAuto: gated.filter((action) => !alwaysAsk.includes(action)).sort(),
    summary:
      still > 0
        ? `${head}; ${still} of them ${still === 1 ? 'asks' : 'ask'} even when you have said “just do it”.`
        : `${head}.`,
  };
}

/**
 * Keyed by a role's fs value. Read-only has no entry on purpose of the lookup in RoleTable, which
 * falls back to NOTHING; a new kind of write access needs its entry here, or the table shows it as
 * "Nothing".
 */
const FILES: Readonly<Record<string, [label: string, tone: string, hint: string]>> = {
  'project-write': ['Any file', 'text-warning', 'Can change any file in the project'],
  'scoped-write': ['Its own files', 'text-success', 'Can change only the files its own step owns'],
  'docs-only': ['Docs only', 'text-success', 'Can write plans and documents, not code'],
};
/**
 * The const assertion keeps this a tuple of three, so it can be taken apart in the same way as an
 * entry of FILES.
 */
const NOTHING = ['Nothing', 'text-muted-foreground', 'Can read everything, change nothing'] as const;

/**
 * cli is either "*" or a list. The star has to be tested first: as a string it has a length of 1
 * and would otherwise be counted as one command.
 */
function commandsOf({ cli, delegate }: RoleRules): string {
  const count =
    cli === '*' ? 'Every command' : cli.length > 0 ? plural(cli.length, 'command') : 'No commands';
  return delegate ? `${count} · hands out work` : count;
}

/** What the team may do without its owner, read from the rules that hold it to that. */
export function AuthorityDialog({ onClose }: { onClose: () => void }) {
  const { data, loading } = useQuarnFetch('/authority');
  // Stays null until data has arrived. Null rules while nothing is loading are what brings up the
  // notice about the failed read, and the description is left out for as long.
  const rules = useMemo(() => (data ? readAuthority(data) : null), [data]);
  return (
    <Modal
      width="wide"
      onClose={onClose}
      title={
        <span className="flex items-center gap-2">
          <Shield aria-hidden="true" className="size-4.5 text-muted-foreground" />
          What your team can do on its own
        </span>
      }
      description={rules?.summary}
    >
      {loading ? <Spinner label="Reading the rules…" /> : null}
      {!loading && !rules ? (
        <div className="space-y-1">
          <p className="font-medium">This copy of Brimlet can’t show you the rules right now.</p>
          <p className="text-muted-foreground">
            They are still being enforced — this screen reads them from the part of the app that applies them,
            and that read failed.
          </p>
        </div>
      ) : null}
      {rules ? (
        <div className="space-y-6">
          <Actions
            title="Always stops and asks you"
            icon={<Lock aria-hidden="true" className="size-3.5" />}
            tone="text-warning"
            actions={rules.always}
          >
            These ask every time, including on a run where you chose “just do it”. Nothing undoes them: a
            checkpoint restores your project folder, not a deleted database or a charged card.
          </Actions>
          <Actions title="Asks you, unless you said “just do it”" actions={rules.unlessAuto} />
          <RoleTable roles={rules.roles} />
        </div>
      ) : null}
    </Modal>
  );
}

/**
 * Draws one group of actions, in the order given. The action name is the list key, so it must not
 * occur twice in a group. Its wording comes from gatedAction where that has one, otherwise from
 * approvalTitle, and the raw name stands beside it either way. Without a tone the bullets are
 * faint and the heading keeps its usual colour.
 */
function Actions({
  title,
  icon,
  tone,
  actions,
  children,
}: {
  title: string;
  icon?: ReactNode;
  tone?: string;
  actions: readonly string[];
  children?: ReactNode;
}) {
  return (
    <section>
      <h3 className={cn('mb-1.5 flex items-center gap-1.5 font-medium', tone)}>
        {icon}
        {title}
      </h3>
      <ul className="grid gap-x-6 sm:grid-cols-2">
        {actions.map((action) => (
          <li key={action} className="flex items-baseline gap-2 py-0.5">
            <span aria-hidden="true" className={tone ?? 'text-faint'}>
              •
            </span>
            <span className="min-w-0 flex-1">{gatedAction(action)?.listed ?? approvalTitle(action)}</span>
            <Mono className="shrink-0 text-2xs text-faint">{action}</Mono>
          </li>
        ))}
      </ul>
      {children ? <p className="mt-1.5 text-muted-foreground text-xs">{children}</p> : null}
    </section>
  );
}

/**
 * Keeps the order it is given, so the ranking from readAuthority decides which role stands on top.
 * A role without a known label appears under its id.
 */
const RoleTable = ({ roles }: { roles: readonly RoleRules[] }) => (
  <section>
    <h3 className="mb-1.5 font-medium">Who can change what</h3>
    <table className="w-full text-left">
      <thead className="border-b text-faint text-xs">
        <tr>
          <th className="py-1.5 pr-4 font-medium">Role</th>
          <th className="py-1.5 pr-4 font-medium">Can change</th>
          <th className="py-1.5 font-medium">Can go live</th>
        </tr>
      </thead>
      <tbody className="divide-y align-top">
        {roles.map((role) => {
          // The hint is shown only as the tooltip of the label; the commands below it come from
          // cli, independently of fs.
          const [label, tone, hint] = FILES[role.fs] ?? NOTHING;
          return (
            <tr key={role.id}>
              <td className="py-2 pr-4">
                <p className="font-medium">{roleMeta(role.id)?.label ?? role.id}</p>
                <p className="text-muted-foreground text-xs">{role.why}</p>
              </td>
              <td className="w-44 py-2 pr-4">
                <p title={hint} className={tone}>
                  {label}
                </p>
                <p className="text-faint text-xs">{commandsOf(role)}</p>
              </td>
              <td className="w-32 py-2">
                {role.ship ? (
                  <span className="text-warning">After you accept</span>
                ) : (
                  <span className="text-muted-foreground">No</span>
                )}
              </td>
            </tr>
          );
        })}
      </tbody>
    </table>
    <p className="mt-2 text-muted-foreground text-xs">
      “Can go live” still passes through the gate above — the role is allowed to run the deploy, and the
      deploy still asks you.
    </p>
  </section>
);
