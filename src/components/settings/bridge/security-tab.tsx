'use client';

import Link from 'next/link';
import { useEffect, useId, useState } from 'react';
import { toast } from 'sonner';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';
import { APPROVAL_KEYS } from '@/common/bridge/operations.pure';
import { approvalTitle } from '@/src/components/approvals/approval-decision.pure';
import { useKeptChanges } from '@/src/components/common/use-changes';
import {
  Button,
  Checkbox,
  ErrorNote,
  Field,
  Mono,
  NumberInput,
  Spinner,
  Textarea,
} from '@/src/components/kit';
import { useConfiguration } from '@/src/components/settings/configuration/configuration-page';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useSecurityPolicy } from '@/src/quarn-client/use-desktop-read';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';

/**
 * Lets the owner edit the bridge's security policy and save it as a whole. `SecurityTab` reads the
 * stored policy and hands it to `PolicyForm`, which lays unsaved edits over it, shows the result
 * and sends exactly that on save. After a save the sent policy becomes the stored one and the
 * edits are dropped. The path and command lists are arrays in the policy but text on screen, and
 * `LinesBox` goes between the two. The largest file is kept in bytes and shown in units of this
 * constant.
 */
const MEBIBYTE = 1024 * 1024;
/**
 * How long the message of success stands before the form returns to idle.
 */
const SAVED_MS = 2000;

/**
 * Policy key, label and, for some, a placeholder; the others leave it undefined. `as const` keeps
 * the keys as literal types, so `policy[key]` is typed as a list of strings.
 */
const LISTS = [
  ['allowedPaths', 'Allowed Paths (one per line)', 'Empty = allow every file (except blocked)'],
  ['blockedPaths', 'Blocked Paths (one per line)'],
  ['allowedCommands', 'Allowed Commands (one per line)', 'Empty = allow all (except blocked)'],
  ['blockedCommands', 'Blocked Commands (one per line)'],
] as const;

/** What agents may do on this computer, and what they have to ask for. */
export function SecurityTab() {
  // The policy is tested first, so an error that comes beside a policy at hand doesn't take the
  // form and its edits off the screen. `change` puts the saved policy in place without another
  // read.
  const { data: policy, error, reload, change } = useSecurityPolicy();
  if (policy) return <PolicyForm stored={policy} onSaved={(saved) => change(() => saved)} />;
  if (error) return <ErrorNote reason="These settings couldn’t be read." onRetry={reload} />;
  return <Spinner label="Loading..." />;
}

/**
 * Each field passes `change` just the part it edits, and the rest comes from `stored`. The size is
 * rounded for display: 1,500,000 bytes show as 1, and the exact bytes stay in the policy until
 * that field itself is edited. Typing 1500 stores 1,572,864,000.
 */
function PolicyForm({
  stored,
  onSaved,
}: {
  stored: SecurityPolicy;
  onSaved: (saved: SecurityPolicy) => void;
}) {
  // The edits are kept under this name beyond the life of the component, so they are there again
  // after a look at another page. `policy` is the stored one with the edits over it.
  const { shown: policy, set: change, forget, edits } = useKeptChanges('bridge security', stored);
  // Runs from idle to saving, then to saved and back to idle by the timer, or straight back to
  // idle on failure.
  const [phase, setPhase] = useState<'idle' | 'saving' | 'saved'>('idle');

  useEffect(() => {
    if (phase !== 'saved') return;
    const timer = setTimeout(() => setPhase('idle'), SAVED_MS);
    // Ends the timer when the phase changes or the form goes. If a second save starts one second
    // after the first, the old timer would otherwise set the phase to idle in the middle of it and
    // enable the button again.
    return () => clearTimeout(timer);
  }, [phase]);

  const save = async () => {
    setPhase('saving');
    // A rejection is turned into the shape of a refusal, so one branch below handles both. Without
    // a desktop API the whole chain, `catch` included, is skipped and the outcome is undefined.
    const outcome = await desktopApi()
      ?.bridgeUpdateSecurity(policy)
      .catch((error: Error) => ({ success: false as const, error: error.message }));
    setPhase(outcome?.success ? 'saved' : 'idle');
    // An undefined outcome counts as a failure too, with nothing after the sentence. The return
    // comes before `forget`, so the edits survive and can be saved again.
    if (!outcome?.success) {
      toast.error(`These settings couldn’t be saved. ${outcome?.error ?? ''}`);
      return;
    }
    // The saved policy goes in before the edits are dropped, so what lies beneath them is already
    // the new one.
    onSaved(policy);
    forget();
  };

  return (
    <section className="space-y-6">
      <h2 className="font-medium">Security Settings</h2>
      <ProjectFolders />
      <div className="grid grid-cols-2 gap-5">
        {LISTS.map(([key, label, placeholder]) => (
          <Field key={key} label={label}>
            {(control) => (
              <LinesBox
                {...control}
                placeholder={placeholder}
                lines={policy[key]}
                onChange={(lines) => change({ [key]: lines })}
              />
            )}
          </Field>
        ))}
        <Field label="Max File Size (MB)">
          {(control) => (
            <NumberInput
              {...control}
              min={1}
              step={1}
              value={Math.round(policy.maxFileSizeBytes / MEBIBYTE)}
              onChange={(size) => change({ maxFileSizeBytes: size * MEBIBYTE })}
            />
          )}
        </Field>
        <Field label="Rate Limit (per minute)">
          {(control) => (
            <NumberInput
              {...control}
              min={1}
              step={1}
              value={policy.rateLimitPerMinute}
              onChange={(rateLimitPerMinute) => change({ rateLimitPerMinute })}
            />
          )}
        </Field>
      </div>
      <fieldset>
        <legend className="mb-2 font-medium text-sm">Require Approval For</legend>
        <div className="grid grid-cols-2 gap-x-5 gap-y-2 rounded-lg border bg-raised p-4">
          {APPROVAL_KEYS.map((key) => (
            <ApprovalKey
              key={key}
              name={key}
              asked={policy.requireApprovalFor.includes(key)}
              onChange={(asked) => {
                // Filters the policy's own list and not `APPROVAL_KEYS`, so keys without a
                // checkbox here stay. Taking the key out before adding it at the end also means
                // that it can't stand there twice.
                const others = policy.requireApprovalFor.filter((other) => other !== key);
                change({ requireApprovalFor: asked ? [...others, key] : others });
              }}
            />
          ))}
        </div>
      </fieldset>
      <p className="text-muted-foreground">
        Blocked paths, blocked commands and approvals that come with Brimlet can be taken away only until it
        starts again. What you add stays.
      </p>
      <div className="flex items-center gap-3">
        <Button disabled={phase === 'saving'} onClick={save}>
          {phase === 'saving' ? 'Saving...' : 'Save Settings'}
        </Button>
        {phase === 'saved' ? (
          <span role="status" className="text-success">
            Settings saved successfully
          </span>
        ) : edits && phase === 'idle' ? (
          <span className="text-muted-foreground">Not saved yet</span>
        ) : null}
      </div>
    </section>
  );
}

/** Folders and the largest file can be set for one project, and then hold there instead of these. */
function ProjectFolders() {
  const userId = useBrimletUserStore(({ id }) => id);
  const { id: projectId, name } = useProjectStore();
  const { data: configuration } = useConfiguration({ userId, projectId });
  // Shows nothing while the configuration is still loading, and nothing for a project that has
  // saved no `filesystem` area of its own.
  if (!configuration?.saved.includes('filesystem')) return null;
  return (
    <p className="rounded-lg bg-muted px-4 py-3 text-muted-foreground">
      {name} has its own allowed folders and largest file, which hold there instead of these. See{' '}
      <Link href="/configurations/filesystem" className="text-link underline-offset-4 hover:underline">
        Files and folders
      </Link>
      .
    </p>
  );
}

/**
 * Trims before it filters, so lines of blanks alone drop out as well: ` a `, an empty line and `b`
 * give `['a', 'b']`. Order and duplicates stay.
 */
const linesOf = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** Keeps what is typed as it is: a line under way is none yet. */
function LinesBox({
  lines,
  onChange,
  ...control
}: {
  lines: readonly string[];
  onChange: (lines: string[]) => void;
  id: string;
  placeholder?: string;
}) {
  // The raw text, with the blanks and empty lines that `lines` can't hold. It begins empty, so a
  // box with stored lines first shows those.
  const [typed, setTyped] = useState('');
  // The raw text is shown as long as it means the same as `lines`. After `a` and Enter it parses
  // to `['a']`, which matches, so the new empty line stays; showing the joined lines alone would
  // swallow each Enter. When `lines` changes from elsewhere the two differ, and `lines` wins.
  const text = linesOf(typed).join('\n') === lines.join('\n') ? typed : lines.join('\n');
  return (
    <Textarea
      {...control}
      className="max-h-48 min-h-28 font-mono text-xs"
      value={text}
      onChange={({ target }) => {
        // Both are set in the same event, so the comparison above finds them in step at the next
        // render.
        setTyped(target.value);
        onChange(linesOf(target.value));
      }}
    />
  );
}

/**
 * The title and the key together are the checkbox's accessible name, such as `Run shell command
 * shell.runCommand`, and the space between the two spans keeps them apart in it. Any value but
 * `true` from the checkbox counts as not asked.
 */
function ApprovalKey({
  name,
  asked,
  onChange,
}: {
  name: string;
  asked: boolean;
  onChange: (asked: boolean) => void;
}) {
  const id = useId();
  return (
    <div className="flex min-w-0 items-center gap-2">
      <Checkbox id={id} checked={asked} onCheckedChange={(checked) => onChange(checked === true)} />
      {/* Named as the question is that its owner gets. */}
      <label htmlFor={id} className="min-w-0">
        <span className="block truncate">{approvalTitle(`tool.${name}`)}</span>{' '}
        <Mono className="block truncate text-faint">{name}</Mono>
      </label>
    </div>
  );
}
