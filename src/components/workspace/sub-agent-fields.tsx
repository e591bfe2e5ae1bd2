'use client';

import {
  Bot,
  ChartColumn,
  Code,
  Handshake,
  Headset,
  ImageUp,
  type LucideIcon,
  Megaphone,
  Package,
  Palette,
  PenLine,
  Telescope,
  Wallet,
} from 'lucide-react';
import { useRef, useState } from 'react';
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { Button, Field, Input, Select, Textarea } from '@/src/components/kit';
import { DOMAINS, domainOf } from './domains.pure';
import { ModelField } from './model-field';
import type { SubAgentDraft } from './sub-agents';

/** Drawn like every other sign of the app: not every computer has the emoji that a record names. */
const SIGNS: Record<string, LucideIcon> = {
  coding: Code,
  design: Palette,
  research: Telescope,
  writing: PenLine,
  data: ChartColumn,
  marketing: Megaphone,
  sales: Handshake,
  support: Headset,
  finance: Wallet,
  operations: Package,
};

/**
 * A domain without an entry in the table gets the robot, so a record with a domain of its own
 * still has a sign.
 */
function DomainSign({ domain, size }: { domain: string; size: number }) {
  const Sign = SIGNS[domain] ?? Bot;
  return (
    <Sign aria-hidden="true" size={size} strokeWidth={1.75} className="shrink-0 text-muted-foreground" />
  );
}

/** An agent's picture; the sign of its domain while it has none, or none that can be had. */
export function SubAgentAvatar({
  agent: { imageUrl, domain },
  size,
}: {
  /**
   * Only these two fields are needed, so the form can pass the agent merged with unsaved edits,
   * and a newly picked domain shows its sign at once.
   */
  agent: Pick<WorkspaceSubAgent, 'imageUrl' | 'domain'>;
  size: number;
}) {
  // Keeps the address that failed rather than a yes or no. When the agent gets another image, the
  // two differ and the new one is tried without any reset.
  const [failed, setFailed] = useState<string | null>(null);
  const look = { width: size, height: size };
  if (imageUrl && imageUrl !== failed) {
    return (
      // biome-ignore lint/performance/noImgElement: it comes from the account's storage as it is
      <img
        alt=""
        src={imageUrl}
        onError={() => setFailed(imageUrl)}
        className="shrink-0 rounded-md object-cover"
        style={look}
      />
    );
  }
  // Has the same outer size as the image, so the layout doesn't shift when one replaces the other.
  // The sign fills a bit over half: at size 48 it is Math.round(26.4), so 26.
  return (
    <span className="grid shrink-0 place-items-center rounded-md bg-muted" style={look}>
      <DomainSign domain={domain} size={Math.round(size * 0.55)} />
    </span>
  );
}

/**
 * The visible button forwards its click to a hidden file input, which opens the browser's own
 * chooser. The chosen file goes to onChoose; this component neither reads nor uploads it.
 */
export function ImageButton({
  label,
  busy = false,
  disabled = busy,
  onChoose,
}: {
  label: string;
  busy?: boolean;
  /**
   * Follows busy unless it is given. The agent form gives it, to lock the button during a save
   * without showing the spinner of an upload.
   */
  disabled?: boolean;
  onChoose: (image: File) => void;
}) {
  const chooser = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button
        size="xs"
        variant="outline"
        disabled={disabled}
        onClick={() => chooser.current?.click()}
        loading={busy}
        icon={<ImageUp aria-hidden="true" />}
      >
        {label}
      </Button>
      <input
        ref={chooser}
        type="file"
        hidden
        accept="image/png,image/jpeg,image/jpg,image/webp,image/gif"
        onChange={({ target }) => {
          // Has to be taken before the input is emptied, because clearing the value also clears
          // its list of files.
          const image = target.files?.[0];
          // Emptied, so that the same file can be chosen again.
          target.value = '';
          // There is no file when the choice comes back empty, and then the caller hears nothing.
          if (image) onChoose(image);
        }}
      />
    </>
  );
}

/** What a new agent is asked for, and what can be changed of it later. */
export function SubAgentFields({
  value,
  onChange,
}: {
  value: SubAgentDraft;
  /**
   * Gets only the field that was changed, never the whole draft, so the caller has to merge it
   * into what it holds.
   */
  onChange: (changes: Partial<SubAgentDraft>) => void;
}) {
  // A domain that isn't in the list is added as a last option, labelled with its own value.
  // Without it the select would have no option for the agent's present domain. Known domains use
  // the shared list as it is.
  const domains = domainOf(value.domain)
    ? DOMAINS
    : [...DOMAINS, { value: value.domain, label: value.domain }];
  return (
    <>
      <Field label="Name">
        {(control) => (
          <Input
            {...control}
            maxLength={120}
            value={value.name}
            onChange={({ target }) => onChange({ name: target.value })}
          />
        )}
      </Field>
      <Field label="Domain">
        {(control) => (
          <Select
            {...control}
            value={value.domain}
            onChange={(domain) => onChange({ domain })}
            options={domains.map(({ value, label }) => ({
              value,
              label,
              icon: <DomainSign domain={value} size={15} />,
            }))}
          />
        )}
      </Field>
      <Field label="Description">
        {(control) => (
          <Textarea
            {...control}
            rows={2}
            className="min-h-14"
            value={value.description}
            onChange={({ target }) => onChange({ description: target.value })}
          />
        )}
      </Field>
      <ModelField model={value.model} onChange={(model) => onChange({ model })} />
      <Field label="System Prompt">
        {(control) => (
          <Textarea
            {...control}
            rows={4}
            className="min-h-24"
            placeholder="Custom instructions for this agent..."
            value={value.systemPrompt}
            onChange={({ target }) => onChange({ systemPrompt: target.value })}
          />
        )}
      </Field>
    </>
  );
}
