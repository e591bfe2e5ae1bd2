/*
 * Draws the recipe for editing and starts or saves it. The shared analysis object owns the draft
 * and the values of this run; rows and cards build a new draft with the pure functions and hand it
 * to change. Values are kept apart from the draft, by input id, so choosing today's file doesn't
 * alter the recipe. The only state held here is the script picked but not yet added.
 */
import { FileUp, Info, Play, Plus, X } from 'lucide-react';
import { useState } from 'react';
import { leafOf } from '@/common/files/extensions.pure';
import type { AnalysisInput } from '@/common/records/analysis';
import {
  addAnalysisStep,
  addInput,
  changeInput,
  removeInput,
} from '@/src/components/apps/analysis-draft.pure';
import { Button, cn, ErrorNote, IconButton, Input, Select, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { SaveForm } from './save-form';
import { StepCard } from './step-card';
import type { Analysis } from './use-analysis';

/**
 * Stands for "no saved workflow" in the select. It works because no saved workflow is expected to
 * have this id, so looking it up finds nothing and leads to a blank draft.
 */
const NEW = ' new';

/** The recipe, what this run is given, and the button that starts it. */
export function RunTab({ analysis }: { analysis: Analysis }) {
  // A null savedId means that this draft hasn't been saved, and then Save stays open even if
  // nothing was changed. With an id, it opens only once the draft is dirty.
  const { draft, change, savedId, dirty, scripts, busy, problem, naming } = analysis;
  const saved = analysis.workflows.data?.workflows ?? [];
  // Until the check has answered, Python counts as unavailable and Run stays disabled. It also
  // needs at least one step and nothing else under way.
  const available = analysis.runtime.data?.available ?? false;
  const hasSteps = draft.steps.length > 0;
  // Focus events bubble in React, so moving between fields calls lookForScripts again, not only
  // entering the tab. It has to cope with being called often.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: agents write scripts meanwhile, so a look at it is a reason to read them
    <div className="space-y-5" onPointerEnter={analysis.lookForScripts} onFocus={analysis.lookForScripts}>
      <div className="flex flex-wrap items-center gap-2">
        <Select
          aria-label="Workflow"
          className="min-w-0 flex-1 basis-48"
          value={savedId ?? NEW}
          onChange={(id) => {
            // The select gives back only an id, while open wants the whole workflow.
            const workflow = saved.find((one) => one.id === id);
            if (workflow) analysis.open(workflow);
            else analysis.startBlank();
          }}
          options={[
            { value: NEW, label: 'New workflow' },
            ...saved.map(({ id, name }) => ({ value: id, label: name })),
          ]}
        />
        <Button
          size="sm"
          variant="outline"
          disabled={busy !== null || naming || (savedId !== null && !dirty)}
          onClick={() => analysis.setNaming(true)}
        >
          {savedId ? (dirty ? 'Save changes' : 'Saved') : 'Save'}
        </Button>
        <Button
          size="sm"
          disabled={busy !== null || !available || !hasSteps}
          onClick={analysis.run}
          loading={busy === 'running'}
          icon={<Play aria-hidden="true" />}
        >
          {busy === 'running' ? 'Running…' : 'Run'}
        </Button>
      </div>
      {draft.name && !naming ? (
        <div>
          <h3 className="font-medium text-base">{draft.name}</h3>
          {draft.description ? <p className="text-muted-foreground text-sm">{draft.description}</p> : null}
        </div>
      ) : null}
      {problem ? <ErrorNote reason={problem} /> : null}
      {naming ? <SaveForm analysis={analysis} /> : null}

      <section aria-label="Inputs" className="space-y-2">
        <SectionTitle title="Inputs" hint="What you choose anew for each run">
          <Button size="xs" variant="ghost" onClick={() => change(addInput(draft))}>
            <Plus aria-hidden="true" />
            Add input
          </Button>
        </SectionTitle>
        {draft.inputs.map((input) => (
          <InputRow key={input.id} input={input} analysis={analysis} />
        ))}
      </section>

      <section aria-label="Steps" className="space-y-2">
        <SectionTitle title="Steps" hint="Scripts of this app, one after another" />
        {draft.steps.map((step, at) => (
          <StepCard key={step.id} at={at} draft={draft} scripts={scripts} onChange={change} />
        ))}
        <AddStep analysis={analysis} />
      </section>
      {(analysis.runtime.data?.notes ?? []).map((note) => (
        <p key={note} className="flex items-start gap-2 text-muted-foreground text-xs">
          <Info aria-hidden="true" className="mt-px size-3.5 shrink-0 text-faint" />
          {note}
        </p>
      ))}
    </div>
  );
}

/**
 * The height is fixed, so a title with a button beside it and one without take up the same room.
 */
function SectionTitle({
  title,
  hint,
  children,
}: {
  title: string;
  hint: string;
  children?: React.ReactNode;
}) {
  return (
    <div className="flex h-6 items-center gap-2">
      <h4 className="font-medium text-sm">{title}</h4>
      <p className="min-w-0 flex-1 truncate text-faint text-xs">{hint}</p>
      {children}
    </div>
  );
}

/**
 * The types an input can be given here. Choice is missing because this form has no place to enter
 * choices; a row that already has that type adds it to its own options, and it drops out once
 * another type is picked.
 */
const TYPES: { value: AnalysisInput['type']; label: string }[] = [
  { value: 'file', label: 'File' },
  { value: 'text', label: 'Text' },
  { value: 'number', label: 'Number' },
];

/**
 * Label and type belong to the recipe and go through change; the value belongs to the run and goes
 * through setValue.
 */
function InputRow({ input, analysis }: { input: AnalysisInput; analysis: Analysis }) {
  const { draft, change, values, setValue } = analysis;
  const { id, label, type } = input;
  // An input without an entry yet must still give the field a text, or React would treat the field
  // as uncontrolled.
  const value = values[id] ?? '';
  const choose = async () => {
    const picked = await desktopApi()?.selectFile();
    // Closing the file dialog without a choice, or having no desktop API, leaves the earlier file
    // in place.
    if (picked?.path) setValue(id, picked.path);
  };
  return (
    <div className="grid grid-cols-[minmax(0,1fr)_6.5rem_auto] items-center gap-2 @lg:grid-cols-[minmax(0,1fr)_6.5rem_minmax(0,1.4fr)_auto]">
      <Input
        aria-label="Input label"
        value={label}
        onChange={(event) => change(changeInput(draft, id, { label: event.target.value }))}
      />
      <Select
        aria-label={`Type of ${label}`}
        value={type}
        onChange={(next) => {
          change(changeInput(draft, id, { type: next as AnalysisInput['type'] }));
          // A value of the old type makes no sense under the new one: a file's path, for instance,
          // would otherwise be left in a number field.
          setValue(id, '');
        }}
        options={type === 'select' ? [...TYPES, { value: 'select', label: 'Choice' }] : TYPES}
      />
      <div className="col-span-2 row-start-2 @lg:col-span-1 @lg:row-start-auto">
        {type === 'file' ? (
          <Button
            variant="outline"
            className="h-8 w-full min-w-0 justify-start font-normal"
            title={value || undefined}
            aria-label={`${label}: ${value ? leafOf(value) : 'Choose file'}`}
            onClick={choose}
          >
            <FileUp aria-hidden="true" />
            <span className={cn('truncate', !value && 'text-faint')}>
              {value ? leafOf(value) : 'Choose file'}
            </span>
          </Button>
        ) : (
          <Input
            aria-label={`Value of ${label}`}
            type={type === 'number' ? 'number' : 'text'}
            step="any"
            placeholder="Value for this run"
            value={value}
            onChange={(event) => setValue(id, event.target.value)}
          />
        )}
      </div>
      <IconButton
        size="xs"
        label={`Remove ${label}`}
        title="Remove"
        onClick={() => {
          change(removeInput(draft, id));
          // Ids can come back. Remove the only input, input-1, and the next one added is input-1
          // again; without this it would start with the removed one's value.
          setValue(id, '');
        }}
      >
        <X aria-hidden="true" />
      </IconButton>
    </div>
  );
}

/**
 * Shows one of four things, tried in this order: the read error, the hint that there are no
 * scripts, the spinner before the first read, or the picker. An error therefore hides the picker
 * even if scripts are known.
 */
function AddStep({
  analysis: { draft, change, scripts, scriptsRead, readError, lookForScripts },
}: {
  analysis: Analysis;
}) {
  const [script, setScript] = useState('');
  if (readError) return <ErrorNote reason={readError} />;
  // An empty list alone doesn't say whether there are none or they haven't been read yet, so
  // scriptsRead decides.
  if (scripts.length === 0)
    return scriptsRead ? (
      <div className="flex items-center gap-3 rounded-lg border border-dashed px-4 py-3">
        <p className="min-w-0 flex-1 text-muted-foreground text-sm">
          This app has no Python scripts yet. Ask its team to write one.
        </p>
        <Button size="xs" variant="ghost" onClick={lookForScripts}>
          Look again
        </Button>
      </div>
    ) : (
      <Spinner label="Looking for scripts…" />
    );
  return (
    <div className="flex items-center gap-2">
      <Select
        aria-label="Script to add"
        className="min-w-0 flex-1"
        placeholder="Choose a script…"
        value={script}
        onChange={setScript}
        options={scripts.map((path) => ({ value: path, label: path }))}
      />
      <Button
        size="sm"
        variant="outline"
        disabled={!script}
        onClick={() => {
          change(addAnalysisStep(draft, script));
          // Back to the placeholder, which also disables the button, so a second click doesn't add
          // the same script twice. Adding it again on purpose still works and gives the step a
          // suffixed id.
          setScript('');
        }}
      >
        <Plus aria-hidden="true" />
        Add step
      </Button>
    </div>
  );
}
