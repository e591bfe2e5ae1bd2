'use client';

import { useState } from 'react';
import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { Button, FoldMark, Textarea } from '@/src/components/kit';
import type { WorkflowParameters } from './workflow-daemon-client';

/** All parameters of a node as they are stored. What doesn't parse changes nothing. */
export function ParametersField({
  parameters,
  onParametersChange,
}: {
  parameters: WorkflowParameters;
  onParametersChange: (parameters: WorkflowParameters) => void;
}) {
  // Folding removes only the text area. Text and error are held here, so both are there again when
  // it is unfolded.
  const [open, setOpen] = useState(true);
  // Read from the parameters only when mounted. After that the typed text stands, with its blanks
  // and half-written parts, even if the parameters change elsewhere; to show those of another
  // node, the component has to be mounted anew.
  const [text, setText] = useState(() => JSON.stringify(parameters, null, 2));
  const [error, setError] = useState<string | null>(null);

  // With `{"a": 1` nothing is passed on and the last valid parameters stay; the closing brace then
  // passes on `{ a: 1 }`. An error is taken away at once, as JSON is invalid most of the time
  // while it is typed.
  const change = (next: string) => {
    setText(next);
    setError(null);
    const value = parseExactly(next);
    if (isRecord(value)) onParametersChange(value);
  };
  // Runs on leaving the field. `[1]` parses but is no record, so it gets the second message.
  const check = () => {
    const value = parseExactly(text);
    if (value === undefined) setError('Invalid JSON');
    else setError(isRecord(value) ? null : 'Parameters are a JSON object: {"name": "value"}');
  };

  return (
    <section>
      <Button
        variant="ghost"
        size="xs"
        className="-ml-2"
        aria-expanded={open}
        onClick={() => setOpen((shown) => !shown)}
      >
        <FoldMark open={open} />
        Parameters (JSON)
      </Button>
      {open ? (
        <>
          <Textarea
            aria-label="Parameters (JSON)"
            rows={10}
            value={text}
            spellCheck={false}
            aria-invalid={error ? true : undefined}
            onChange={(event) => change(event.target.value)}
            onBlur={check}
            className="field-sizing-fixed mt-1 min-h-0 font-mono text-xs"
          />
          {error ? (
            <p role="alert" className="mt-1 text-danger text-xs">
              {error}
            </p>
          ) : null}
        </>
      ) : null}
    </section>
  );
}
