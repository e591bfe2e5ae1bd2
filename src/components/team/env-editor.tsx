'use client';

import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import { Button, IconButton, Input, ValueInput } from '@/src/components/kit';
import { type EnvRow, envToRows, rowsToEnv } from './teamSettings.pure';

/** Variables with their values hidden. It keeps its rows: one that has no name yet is none of the variables. */
export function EnvEditor({
  env,
  onChange,
}: {
  env: Record<string, string> | undefined;
  onChange: (env: Record<string, string> | undefined) => void;
}) {
  // The rows are made from env on the first render and not again, so a later env from outside
  // doesn't show up here. To show other variables the editor has to be mounted anew.
  const [rows, setRows] = useState(() => envToRows(env, (index) => `env-${index}`));
  /** Whoever has asked for a row writes in it next. */
  const [added, setAdded] = useState('');
  // The rows are the source and the record is derived from them, so both are updated together,
  // here and nowhere else.
  const change = (next: EnvRow[]) => {
    setRows(next);
    onChange(rowsToEnv(next));
  };
  const add = () => {
    // The first rows are called env-0, env-1 and so on by their place. A random id can't clash
    // with those, which a count could after a row was removed.
    const id = `env-${crypto.randomUUID()}`;
    // Focus is taken when an input mounts, so the id has to be known by the render that brings the
    // new row in.
    setAdded(id);
    change([...rows, { id, key: '', value: '' }]);
  };
  // Rows are found by id and not by name: two may have the same name, or none, while somebody
  // types, and a changed name must not remount the input.
  const edit = (id: string, changes: Partial<EnvRow>) =>
    change(rows.map((row) => (row.id === id ? { ...row, ...changes } : row)));
  return (
    <div className="space-y-1.5">
      {rows.map(({ id, key, value }) => (
        <div key={id} className="flex items-center gap-1.5">
          <Input
            autoFocus={id === added}
            aria-label="Name"
            placeholder="API_KEY"
            className="font-mono text-xs"
            value={key}
            onChange={({ target }) => edit(id, { key: target.value })}
          />
          <span className="text-faint">=</span>
          <ValueInput
            masked
            aria-label={`Value of ${key || 'the variable'}`}
            placeholder="value"
            className="font-mono text-xs"
            value={value}
            onChange={({ target }) => edit(id, { value: target.value })}
          />
          <IconButton
            size="xs"
            label={key ? `Remove ${key}` : 'Remove variable'}
            onClick={() => change(rows.filter((row) => row.id !== id))}
          >
            <X aria-hidden="true" />
          </IconButton>
        </div>
      ))}
      <Button variant="ghost" size="xs" className="-ml-2" onClick={add}>
        <Plus aria-hidden="true" />
        {rows.length > 0 ? 'Add another variable' : 'Add an environment variable'}
      </Button>
    </div>
  );
}
