'use client';

import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import type { McpConnection } from '@/common/agents/agent-config';
import { newMcpId } from '@/common/agents/agent-ids.pure';
import { formatArgs, parseArgs } from '@/common/agents/argument-text.pure';
import { isSameJson } from '@/common/daemon/json-changes.pure';
import { Button, IconButton, Input, SegmentedChoice, Switch, ValueInput } from '@/src/components/kit';
import { EnvEditor } from './env-editor';
import { mcpPreview, partedCommand } from './teamSettings.pure';

/**
 * The literal types are kept, so that a chosen value fits the transport of a connection without a
 * cast. The first one is edited as a command with arguments and variables, the other two share the
 * URL field.
 */
const TRANSPORTS = [
  { value: 'stdio', label: 'command' },
  { value: 'http', label: 'http' },
  { value: 'sse', label: 'sse' },
] as const;

/** Servers that many people want. They are fetched once an agent is started with them. */
const READY_MADE: readonly (Pick<McpConnection, 'name' | 'transport'> & Partial<McpConnection>)[] = [
  { name: 'playwright', transport: 'stdio', command: 'npx', args: ['-y', '@playwright/mcp@latest'] },
  { name: 'context7', transport: 'http', url: 'https://mcp.context7.com/mcp' },
];

/** The MCP servers that a teammate's agent is started with. */
export function McpEditor({
  servers,
  onChange,
}: {
  /**
   * The list belongs to the caller. It is never changed in place: adding, editing and removing
   * each hand over a new array.
   */
  servers: readonly McpConnection[];
  onChange: (servers: McpConnection[]) => void;
}) {
  /** Whoever has asked for a server goes on in it. */
  const [added, setAdded] = useState('');
  // The id is remembered before the list changes, so the card of the new server mounts as the new
  // one and its name takes the focus. The spread comes last, so a ready-made entry could override
  // enabled or even id; those above set neither.
  const add = (server: (typeof READY_MADE)[number]) => {
    const id = newMcpId();
    setAdded(id);
    onChange([...servers, { id, enabled: true, ...server }]);
  };
  // Edits and removals go by id, as names may be empty or the same. A ready-made server is offered
  // while no server has exactly its name, so its button comes back once that one is renamed or
  // removed.
  return (
    <div className="space-y-2">
      {servers.map((server) => (
        <Server
          key={server.id}
          server={server}
          isNew={server.id === added}
          onChange={(changes) =>
            onChange(servers.map((other) => (other.id === server.id ? { ...other, ...changes } : other)))
          }
          onRemove={() => onChange(servers.filter(({ id }) => id !== server.id))}
        />
      ))}
      <div className="-ml-2 flex flex-wrap gap-1">
        <Button variant="ghost" size="xs" onClick={() => add({ name: '', transport: 'stdio' })}>
          <Plus aria-hidden="true" />
          Add a server
        </Button>
        {READY_MADE.filter(({ name }) => !servers.some((server) => server.name === name)).map((ready) => (
          <Button
            key={ready.name}
            variant="ghost"
            size="xs"
            aria-label={`Add ${ready.name}`}
            onClick={() => add(ready)}
          >
            <Plus aria-hidden="true" />
            {ready.name}
          </Button>
        ))}
      </div>
    </div>
  );
}

/**
 * One server as a card. It reports the changed fields, and McpEditor merges them into the entry
 * with the same id.
 */
function Server({
  server,
  isNew,
  onChange,
  onRemove,
}: {
  server: McpConnection;
  isNew: boolean;
  onChange: (changes: Partial<McpConnection>) => void;
  onRemove: () => void;
}) {
  // Command and URL are absent in a new server; the empty defaults keep the inputs controlled.
  // Switching the transport changes that field alone, so a command typed before is still there
  // after a detour to http and back. The warning about a missing name looks at both for the same
  // reason, whichever is in view.
  const { name, transport, command = '', url = '', enabled } = server;
  return (
    <section aria-label={name || 'New server'} className="space-y-2 rounded-lg border bg-surface p-3">
      <div className="flex items-center gap-2">
        {/* The rest of the server comes into view with it. */}
        <Input
          autoFocus={isNew}
          className="scroll-mb-48"
          aria-label="Name"
          placeholder="playwright"
          value={name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
        <SegmentedChoice
          size="sm"
          label="How it is reached"
          value={transport}
          onChange={(next) => onChange({ transport: next })}
          options={TRANSPORTS}
        />
        <Switch
          aria-label={`Use ${name || 'this server'}`}
          title={enabled ? 'On' : 'Off'}
          checked={enabled}
          onCheckedChange={(on) => onChange({ enabled: on })}
        />
        <IconButton size="xs" label={name ? `Remove ${name}` : 'Remove server'} onClick={onRemove}>
          <X aria-hidden="true" />
        </IconButton>
      </div>
      {transport === 'stdio' ? (
        <>
          <div className="flex gap-2">
            <Input
              aria-label="Command"
              placeholder="npx"
              className="w-32 font-mono text-xs"
              value={command}
              onChange={({ target }) => onChange({ command: target.value })}
              onBlur={() => {
                // Done on leaving the field and not on each key, which would rearrange a command
                // while it is being typed. The result goes out as one change: separate ones would
                // start from the same list, and the last would undo the others. Without a result
                // the server stays untouched.
                const parted = partedCommand(server);
                if (parted) onChange(parted);
              }}
            />
            <ArgumentsInput
              label="Arguments"
              placeholder="-y @modelcontextprotocol/server-filesystem ~/Desktop"
              args={server.args}
              onChange={(args) => onChange({ args })}
            />
          </div>
          <EnvEditor env={server.env} onChange={(env) => onChange({ env })} />
        </>
      ) : (
        <Input
          aria-label="URL"
          placeholder="https://mcp.example.com/sse"
          className="font-mono text-xs"
          value={url}
          onChange={({ target }) => onChange({ url: target.value })}
        />
      )}
      {!name.trim() && (command.trim() || url.trim()) ? (
        <p className="text-warning text-xs">Give it a name. Without one it isn’t saved.</p>
      ) : null}
      <pre className="overflow-x-auto whitespace-pre-wrap rounded-md bg-muted px-2.5 py-2 font-mono text-2xs text-muted-foreground">
        {mcpPreview(server)}
      </pre>
    </section>
  );
}

/** Arguments as one text, which stays as it is typed. */
export function ArgumentsInput({
  args,
  onChange,
  label,
  placeholder,
}: {
  /**
   * Absent arguments count as an empty list.
   */
  args: readonly string[] | undefined;
  onChange: (args: string[]) => void;
  label: string;
  placeholder: string;
}) {
  // The text as the user left it, spaces and quotes included, which the list of arguments can't
  // give back.
  const [typed, setTyped] = useState('');
  // The typed text is shown as long as it still means the arguments given. If a text with a space
  // at its end parses to the same list as without it, formatting that list would swallow the space
  // and no second argument could be begun. Once the arguments differ, as on the first render with
  // some given, or after the command field has passed some on, the formatted list is shown
  // instead.
  const text = isSameJson(parseArgs(typed), args ?? []) ? typed : formatArgs(args);
  return (
    <ValueInput
      aria-label={label}
      placeholder={placeholder}
      className="font-mono text-xs"
      value={text}
      onChange={({ target }) => {
        // Text and arguments are set in the same event, so the comparison above finds them equal
        // once the caller passes the new list back. If it doesn't, the text falls back to the
        // arguments it has.
        setTyped(target.value);
        onChange(parseArgs(target.value));
      }}
    />
  );
}
