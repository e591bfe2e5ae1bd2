'use client';

import type { ReactNode } from 'react';
import { Badge, Field, Input, Slider, Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit';
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { useHeld } from '@/src/components/workflow/use-held';
import { MessagesEditor, readMessages } from './messages-editor';
import { ModelPicker } from './model-picker';
import { withValue } from './panel-values.pure';

/**
 * Stands in a dashed frame where there is nothing to set.
 */
const Box = ({ children }: { children: ReactNode }) => (
  <p className="rounded-md border border-dashed px-3 py-4 text-center text-faint text-xs">{children}</p>
);

/**
 * The frame both model panels share. It opens on the configuration, which is whatever the panel
 * passes in; the schema tab shows the same notice for either.
 */
const ModelTabs = ({ children }: { children: ReactNode }) => (
  <Tabs defaultValue="configuration">
    <TabsList variant="segmented">
      <TabsTrigger value="configuration">Configuration</TabsTrigger>
      <TabsTrigger value="schema">Output Schema</TabsTrigger>
    </TabsList>
    <TabsContent value="configuration" className="flex flex-col gap-4 pt-4">
      {children}
    </TabsContent>
    <TabsContent value="schema" className="pt-4">
      <Box>Output schema not available for this model.</Box>
    </TabsContent>
  </Tabs>
);

/**
 * The negative margin takes back part of the column's gap, so a heading sits closer to what it
 * heads.
 */
const Heading = ({ children }: { children: ReactNode }) => (
  <h3 className="-mb-2 font-semibold text-sm">{children}</h3>
);

/**
 * What remains in sources, such as the nodes, edges and project, goes on to the messages editor.
 * The node is taken out because the editor wants its id under another name.
 */
export function AiCoreNodePanel({ node, parameters, onParametersChange, ...sources }: NodePanelProps) {
  // Stored values can be of any type, so each is checked or read before use. A maxTokens of "500"
  // is no number and shows as 1000; these defaults are shown but not stored until the user changes
  // them.
  const { model, messages, maxTokens, temperature } = parameters;
  // Reports the whole set of parameters with one key changed. It starts from the parameters of
  // this render, so two writes before the next render would both build on the same old set.
  const write = (key: string, value: unknown) => onParametersChange(withValue(parameters, key, value));
  return (
    <ModelTabs>
      <Heading>AI Core</Heading>
      <ModelPicker type="chat" selected={model} onSelect={(id) => write('model', id)} />
      <MessagesEditor
        messages={readMessages(messages)}
        onCommit={(next) => write('messages', next)}
        currentNodeId={node.id}
        {...sources}
      />
      <ModelParameters
        maxTokens={typeof maxTokens === 'number' ? maxTokens : 1000}
        temperature={typeof temperature === 'number' ? temperature : 1}
        onChange={write}
      />
    </ModelTabs>
  );
}

/**
 * Has the model as its one setting. The section on generation appears once a model is chosen, as
 * its notice speaks of that model.
 */
export function ImageModelNodePanel({ parameters, onParametersChange }: NodePanelProps) {
  const { model } = parameters;
  return (
    <ModelTabs>
      <Heading>Image Model</Heading>
      <ModelPicker
        type="image"
        selected={model}
        onSelect={(id) => onParametersChange(withValue(parameters, 'model', id))}
      />
      {model ? (
        <>
          <Heading>Generation Settings</Heading>
          <Box>No configuration options available for this model.</Box>
        </>
      ) : null}
    </ModelTabs>
  );
}

/**
 * Keeps drafts of both numbers and reports each when the user has finished with it, not at each
 * key or step of the slider.
 */
function ModelParameters({
  maxTokens,
  temperature,
  onChange,
}: {
  maxTokens: number;
  temperature: number;
  /**
   * Called with one key at a time, and not when the value ended up where it began.
   */
  onChange: (key: 'maxTokens' | 'temperature', value: number) => void;
}) {
  // 0 stands for an empty box. Clearing 1000 gives NaN, then 0, and the box is shown empty;
  // leaving it puts 1000 back. Typing 2000 instead reports 2000 on leaving.
  const [tokens, setTokens] = useHeld(maxTokens);
  // Follows the slider while it is dragged, so the badge keeps up; the value is reported on
  // release.
  const [heat, setHeat] = useHeld(temperature);
  // The badge shows the draft, not the stored value. For the temperature it is rounded to one
  // decimal, since steps of 0.1 can add up to 0.30000000000000004.
  const label = (name: string, value: string) => (
    <span className="flex items-center justify-between">
      {name} <Badge variant="secondary">{value}</Badge>
    </span>
  );
  // The slider is named by its own aria-label, as it doesn't take the control props its field
  // offers.
  return (
    <section aria-label="Parameters" className="rounded-md border p-3">
      <h3 className="mb-2 font-medium text-sm">Parameters</h3>
      <div className="grid grid-cols-2 gap-4">
        <Field label={label('Max Tokens', String(tokens))}>
          {(control) => (
            <Input
              {...control}
              type="number"
              placeholder="e.g. 1000"
              value={tokens || ''}
              onChange={({ target }) => setTokens(Number.parseInt(target.value, 10) || 0)}
              onBlur={() => {
                // An emptied box keeps what was there: no model answers in 0 tokens.
                if (!tokens) setTokens(maxTokens);
                else if (tokens !== maxTokens) onChange('maxTokens', tokens);
              }}
            />
          )}
        </Field>
        <Field label={label('Temperature', heat.toFixed(1))}>
          {() => (
            <Slider
              aria-label="Temperature"
              className="h-8"
              min={0}
              max={2}
              step={0.1}
              value={[heat]}
              onValueChange={([value]) => setHeat(value!)}
              onValueCommit={([value]) => value !== temperature && onChange('temperature', value!)}
            />
          )}
        </Field>
      </div>
      <p className="mt-2 text-faint text-xs">
        Higher temperature makes output more random, lower more deterministic.
      </p>
    </section>
  );
}
