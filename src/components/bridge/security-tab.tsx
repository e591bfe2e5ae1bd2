'use client';

import { useEffect, useId, useState } from 'react';
import { toast } from 'sonner';
import type { SecurityPolicy } from '@/common/bridge/bridge-types';
import { APPROVAL_KEYS } from '@/common/bridge/security-defaults.pure';
import { Button, Checkbox, Field, Input, Spinner, Textarea } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * The policy holds bytes while the form shows whole megabytes: typing 10 stores 10485760, and a
 * stored 1572864 (1.5) is shown rounded as 2 until the field is edited.
 */
const MEBIBYTE = 1024 * 1024;
const SAVED_MS = 2000;

/**
 * Each row starts with a key of the policy. The const assertion keeps the keys as literal types,
 * so policy[key] and change stay tied to real fields; a row without a third item has no
 * placeholder.
 */
const LISTS = [
  ['allowedPaths', 'Allowed Paths (one per line)', 'Empty = allow every file (except blocked)'],
  ['blockedPaths', 'Blocked Paths (one per line)'],
  ['allowedCommands', 'Allowed Commands (one per line)', 'Empty = allow all (except blocked)'],
  ['blockedCommands', 'Blocked Commands (one per line)'],
] as const;

/** What agents may do on this computer, and what they have to ask for. */
export function SecurityTab() {
  // Null until the policy has arrived. The form isn't drawn before that, which matters to
  // LinesBox: it takes its text from the policy once, when it mounts.
  const [policy, setPolicy] = useState<SecurityPolicy | null>(null);
  // Goes from idle to saving, then to saved and back to idle by a timer, or straight back to idle
  // when the save fails.
  const [phase, setPhase] = useState<'idle' | 'saving' | 'saved'>('idle');

  useEffect(() => {
    desktopApi()
      ?.bridgeGetSecurity()
      .then(setPolicy, (error) => console.error('Failed to fetch security policy:', error));
  }, []);
  // The cleanup drops the timer when the phase changes or the tab goes away, so an earlier timer
  // can't reset the phase of a newer save.
  useEffect(() => {
    if (phase !== 'saved') return;
    const timer = setTimeout(() => setPhase('idle'), SAVED_MS);
    return () => clearTimeout(timer);
  }, [phase]);

  if (!policy) return <Spinner label="Loading..." />;
  // Edits gather in state; nothing leaves the component until save sends the whole policy.
  const change = (changes: Partial<SecurityPolicy>) => setPolicy({ ...policy, ...changes });

  const save = async () => {
    setPhase('saving');
    // Three outcomes meet here: the API's answer, a rejection that the catch turns into the same
    // shape, or undefined where there is no desktop API. The last two count as not saved, like an
    // answer without success.
    const outcome = await desktopApi()
      ?.bridgeUpdateSecurity(policy)
      .catch((error: Error) => ({ success: false as const, error: error.message }));
    setPhase(outcome?.success ? 'saved' : 'idle');
    if (!outcome?.success) toast.error(`These settings couldn’t be saved. ${outcome?.error ?? ''}`);
  };

  return (
    <section className="space-y-6">
      <h2 className="font-medium">Security Settings</h2>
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
            <Input
              {...control}
              type="number"
              min={1}
              max={500}
              value={Math.round(policy.maxFileSizeBytes / MEBIBYTE)}
              onChange={({ target }) => change({ maxFileSizeBytes: Number(target.value) * MEBIBYTE })}
            />
          )}
        </Field>
        <Field label="Rate Limit (per minute)">
          {(control) => (
            <Input
              {...control}
              type="number"
              min={1}
              max={1000}
              value={policy.rateLimitPerMinute}
              onChange={({ target }) => change({ rateLimitPerMinute: Number(target.value) })}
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
                // Taking the key out first means ticking can't list it twice: from [a, b], ticking
                // c gives [a, b, c], and unticking a leaves [b].
                const others = policy.requireApprovalFor.filter((other) => other !== key);
                change({ requireApprovalFor: asked ? [...others, key] : others });
              }}
            />
          ))}
        </div>
      </fieldset>
      <div className="flex items-center gap-3">
        <Button disabled={phase === 'saving'} onClick={save}>
          {phase === 'saving' ? 'Saving...' : 'Save Settings'}
        </Button>
        {phase === 'saved' ? (
          <span role="status" className="text-success">
            Settings saved successfully
          </span>
        ) : null}
      </div>
    </section>
  );
}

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
  // The raw text is kept apart from the lines. If the box were filled from the cleaned lines, a
  // line break at the end would vanish as soon as it was typed, and no second line could be
  // started.
  const [text, setText] = useState(() => lines.join('\n'));
  return (
    <Textarea
      {...control}
      className="max-h-48 min-h-28 font-mono text-xs"
      value={text}
      onChange={({ target }) => {
        setText(target.value);
        // Hands on trimmed lines without the blank ones: " /tmp ", an empty line and "/home"
        // become ["/tmp", "/home"], and a box with nothing but spaces gives an empty list.
        onChange(
          target.value
            .split('\n')
            .map((line) => line.trim())
            .filter(Boolean),
        );
      }}
    />
  );
}

function ApprovalKey({
  name,
  asked,
  onChange,
}: {
  name: string;
  asked: boolean;
  onChange: (asked: boolean) => void;
}) {
  // Ties the label to its checkbox with an id of its own per instance, so a click on the name
  // toggles the right box.
  const id = useId();
  return (
    <div className="flex min-w-0 items-center gap-2">
      <Checkbox id={id} checked={asked} onCheckedChange={(checked) => onChange(checked === true)} />
      <label htmlFor={id} className="truncate font-mono text-xs">
        {name}
      </label>
    </div>
  );
}
