'use client';

import { useRouter } from 'next/navigation';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { isLocalAgentModel, localAgentModelValue } from '@/common/agents/model-ids.pure';
import type { ContextTag } from '@/common/mentions/context-block.pure';
import type { TaskRunner } from '@/common/records/project-task';
import { messageOf } from '@/common/text/error-message.pure';
import { trackIntentStarted } from '@/src/analytics/analytics';
import { useModelToSend, useResolvedAgents } from '@/src/components/agents/use-default-model';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { checkInPlace } from '@/src/components/common/file-upload';
import { useRecentWork } from '@/src/components/common/recent-work';
import { useEntered } from '@/src/components/common/use-entered';
import { ComposerField, type ComposerHandle } from '@/src/components/composer/composer-field';
import { COMPOSER_BOX, ComposerToolbar } from '@/src/components/composer/composer-toolbar';
import { AddContext, ContextTags } from '@/src/components/composer/context-tag-input';
import { PromptInput, PromptInputProvider, useSharedPrompt } from '@/src/components/composer/prompt-input';
import { PromptModelPicker } from '@/src/components/composer/prompt-model-picker';
import { type UploadedFile, useUpload } from '@/src/components/composer/use-upload';
import { ErrorNote, useBusy } from '@/src/components/kit';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';
import { useBrimletUserStore } from '@/src/stores/user';
import { inferDestination } from './destination-phrases.pure';
import { DestinationPicker } from './destination-picker';
import { HOME_MODES, type HomeMode, isOffered, modeFor } from './home-modes';
import { type AppChoice, submitHomePrompt } from './home-send';
import { homeEntries } from './returned-request';
import { ProjectPicker, ScopeAppPicker } from './scope-pickers';
import { DESTINATION_EXPLANATION, DESTINATION_LABEL, homeDraft, type WorkDestination } from './work-intent';

/**
 * Null when the team has no runner or the runner names no agent. The picker then gets an empty
 * selection instead of a half-built model value.
 */
const runnerModel = (runner: TaskRunner | undefined) =>
  runner?.agentType ? localAgentModelValue(runner.agentType, runner.model, runner.effort) : null;

interface HomeComposerProps {
  /**
   * The mode belongs to the parent, which shows it elsewhere on the page too. The composer changes
   * it only by calling onModeChange.
   */
  mode: HomeMode;
  onModeChange: (mode: HomeMode) => void;
}

/** Where a person says what they want, and sees where it will go. */
export function HomeComposer(props: HomeComposerProps) {
  const userId = useBrimletUserStore(({ id }) => id);
  // The draft name depends on the user and serves as the key as well. When the user changes,
  // provider and composer are mounted anew, so text and state of one person don't pass to the
  // next.
  const draft = homeDraft(userId);
  return (
    <PromptInputProvider key={draft} draft={draft}>
      <Composer {...props} draft={draft} />
    </PromptInputProvider>
  );
}

/**
 * Kept apart from HomeComposer because useSharedPrompt reads the text from the provider, which has
 * to stand above the component that calls it.
 */
function Composer({ mode, onModeChange, draft }: HomeComposerProps & { draft: string }) {
  const router = useRouter();
  const projectId = useProjectStore(({ id }) => id);
  const { status: bridge } = useBridgeStatus();
  const { apps, loading, incomplete, reloadTasks } = useRecentWork();
  const { text } = useSharedPrompt();
  const field = useRef<ComposerHandle>(null);
  const upload = useUpload('task_file', "Couldn't upload");
  // Null until somebody picks a model here. The choice survives a change of destination, but the
  // lines below decide whether it counts there.
  const [chosenModel, setModel] = useState<string | null>(null);
  const { destination, placeholder } = mode;
  const isOwnTask = destination === 'computer';
  const [usual, knownModel] = useModelToSend(chosenModel);
  // Software is the team's work, which no model of the cloud does.
  const { data: team } = useResolvedAgents(isOwnTask ? null : projectId);
  // A cloud model picked for the computer is passed over for the other destinations, while a local
  // agent stays chosen for them too.
  const chosenAgent = isLocalAgentModel(chosenModel) ? chosenModel : null;
  // Outside the computer, the picker falls back to what the team's manager runs on. It may stay
  // null until the team has been read, or if no runner is set.
  const model = isOwnTask ? usual : (chosenAgent ?? runnerModel(team?.managerRunsOn));
  // What the text is about waits beside it. Apps belong to their project.
  const entries = homeEntries(draft, projectId);
  const [tags, setTags] = useEntered<readonly ContextTag[]>(entries.tags, []);
  const [chosenApp, setApp] = useEntered<AppChoice | null>(entries.app, null);
  // The choice outlasts a restart, and maybe its app.
  const isGone =
    chosenApp?.kind === 'app' && !loading && !incomplete && !apps.some(({ id }) => id === chosenApp.app.id);
  // An app is taken for gone only when the list has been read to the end: while it is loading or
  // incomplete, a missing app proves nothing. The kept choice isn't erased, only ignored, so it
  // counts again if the app turns up in the list.
  const app = isGone ? null : chosenApp;
  // The destination of a request that came back. It is used up by the effect below, which clears
  // it before changing the mode, so that it acts only once.
  const [returned, setReturned] = useEntered<WorkDestination | null>(entries.returned, null);
  const [choosingProject, setChoosingProject] = useState(false);
  const [suggested, setSuggested] = useState(false);
  const [error, setError] = useState<string | null>(null);

  // Feeds only the line under the field. The guess changes nothing until the person presses the
  // button there, and it isn't shown when it equals the current destination or isn't offered.
  const inferred = inferDestination(text);

  // Whoever came here, or chose what it is about, has something to say: from the moment the field is there.
  useLayoutEffect(() => field.current?.greet(), []);
  // Text that waited still goes where it was to go.
  const modeDraft = `${draft} mode`;
  // A kept mode counts only together with kept text; otherwise it is cleared. The id is stored
  // rather than the destination, since 'computer' and 'files' share one. onModeChange has to stay
  // the same function between renders: a new one each time would run this again after a change of
  // mode, and could bring the old mode back before the new one is stored.
  useLayoutEffect(() => {
    const kept = readDraft(draft) && readDraft(modeDraft);
    const known = HOME_MODES.find(({ id }) => id === kept);
    if (known) onModeChange(known);
    else keepDraft(modeDraft, '');
  }, [draft, modeDraft, onModeChange]);
  // Runs after the layout effect above, so the destination of a returned request wins over the
  // mode that was kept with the draft.
  useEffect(() => {
    if (!returned) return;
    setReturned(null);
    onModeChange(modeFor(returned));
  }, [returned, setReturned, onModeChange]);
  // Remembers the last mode dealt with, so that the first run does nothing. Without it, mounting
  // alone would overwrite the kept mode with the initial one.
  const shownMode = useRef(mode);
  useEffect(() => {
    if (shownMode.current === mode) return;
    shownMode.current = mode;
    keepDraft(modeDraft, mode.id);
    field.current?.focus();
  }, [mode, modeDraft]);
  // While it was sent the field let nobody write.
  useEffect(() => {
    if (error) field.current?.focus();
  }, [error]);

  // What couldn't be sent because nobody knew who does it can be sent now.
  useEffect(() => {
    if (model) setError(null);
  }, [model]);

  const onClosed = () => field.current?.focus();
  // Records whether the move came from the suggestion, which is reported on sending; a pick from
  // the menu resets it. The mode becomes the first one of that destination, so picking the
  // computer while analyzing files leads to the plain computer mode.
  const pick = (next: WorkDestination, bySuggestion = false) => {
    setSuggested(bySuggestion);
    onModeChange(modeFor(next));
  };

  const [sending, send] = useBusy(
    async ({ text: written, files }: { text: string; files: UploadedFile[] }) => {
      const prompt = written.trim();
      setError(null);
      // Without a project the picker opens and the sending ends before anything is stored,
      // reported or submitted. It throws rather than returns, so that the caller doesn't take this
      // for a success.
      if (!projectId) {
        setChoosingProject(true);
        throw new Error('No project is open.');
      }
      // The field is empty by now; should the app end here, the text is there again.
      keepDraft(draft, written);
      // Inferred anew from what was handed over, because the shared text may already be empty at
      // this point.
      const belongs = inferDestination(prompt);
      // The routing counts as 'brimlet' only if the wording points to the chosen destination.
      // "Build a website" sent to quarn gives 'brimlet', sent to the computer it gives 'user'.
      // Text without a match gives null, which equals no destination and so is 'user' too.
      trackIntentStarted({
        destination,
        prompt_length: prompt.length,
        has_project: true,
        from_suggestion: suggested,
        routed_by: destination === belongs ? 'brimlet' : 'user',
        inferred_destination: belongs,
      });
      try {
        // The files are checked side by side before anything is submitted. One rejection is enough
        // to end in the catch, with no request made.
        await Promise.all(files.map(({ url, filename }) => checkInPlace(url, filename)));
        // For the computer the model is awaited, as the usual one may not be known yet. For the
        // rest only an agent picked here is sent, otherwise an empty string, even when the picker
        // shows the one the manager runs on. An app chosen earlier goes along only with a request
        // for software.
        const request = {
          destination,
          projectId,
          text: prompt,
          tags,
          deviceId: bridge?.deviceId,
          files: files.map(({ url, path, filename, note = '' }) => ({
            url,
            path,
            name: filename,
            description: note,
          })),
          model: isOwnTask ? await knownModel() : (chosenAgent ?? ''),
          app: destination === 'quarn' ? app : null,
        };
        // The clearing waits until there is a page to go to. If the submission throws before that,
        // the draft, its mode, the tags and the app are all still there for another try.
        await submitHomePrompt(request, (href) => {
          keepDraft(draft, '');
          keepDraft(modeDraft, '');
          setTags([]);
          setApp(null);
          reloadTasks();
          router.push(href);
        });
      } catch (failure) {
        // The error is shown here and then thrown again, so that whoever called send also learns
        // of the failure. A failure without a message gets the general sentence.
        setError(messageOf(failure) || 'That couldn’t be sent. Try again.');
        throw failure;
      }
    },
  );

  return (
    <div>
      <PromptInput
        early
        globalDrop
        convert={upload}
        onSubmit={send}
        onError={({ message }) => setError(message)}
        onInput={() => setError(null)}
        aria-label="What you want"
        className={COMPOSER_BOX}
      >
        <div className="flex items-center gap-1 px-2.5 pt-2.5">
          <DestinationPicker
            destination={destination}
            isOffered={isOffered}
            onClosed={onClosed}
            onPick={(next) => pick(next)}
          />
          <ProjectPicker open={choosingProject} onOpenChange={setChoosingProject} onClosed={onClosed} />
          {destination === 'quarn' && projectId ? (
            <ScopeAppPicker choice={app} onChoose={setApp} onClosed={onClosed} />
          ) : null}
        </div>
        <ContextTags tags={tags} onTagsChange={setTags} className="px-3.5 pt-2.5" />
        <ComposerField
          ref={field}
          rows={3}
          projectId={projectId}
          contextTags={tags}
          placeholder={placeholder}
          locked={sending && 'Starting…'}
        />
        {error ? <ErrorNote compact reason={error} className="mx-3.5 mb-1" /> : null}
        <ComposerToolbar sending={sending} sendLabel="Send">
          <AddContext tags={tags} onTagsChange={setTags} projectId={projectId} />
          {destination === 'automation' ? null : (
            <PromptModelPicker
              dropDirection="down"
              withCloud={isOwnTask}
              selectedModel={model ?? ''}
              onModelChange={setModel}
            />
          )}
        </ComposerToolbar>
      </PromptInput>
      <DestinationLine
        destination={destination}
        suggestion={inferred !== destination && inferred && isOffered(inferred) ? inferred : null}
        isBlank={!text.trim()}
        onSwitch={(next) => pick(next, true)}
      />
    </div>
  );
}

/** What the chosen destination means for what is being written, or a better one. */
function DestinationLine({
  destination,
  suggestion,
  isBlank,
  onSwitch,
}: {
  destination: WorkDestination;
  /**
   * Null when there is nothing better to propose; the explanation of the current destination is
   * shown then.
   */
  suggestion: WorkDestination | null;
  isBlank: boolean;
  onSwitch: (destination: WorkDestination) => void;
}) {
  // The paragraph stays in place while the field is blank. Its minimum height keeps the page from
  // jumping, and a live region has to exist before its text changes for screen readers to announce
  // it reliably.
  return (
    <p aria-live="polite" className="flex min-h-8 items-center gap-2 px-3.5 text-muted-foreground text-xs">
      {isBlank ? null : suggestion ? (
        <>
          This sounds like {DESTINATION_LABEL[suggestion]} work.
          <button
            type="button"
            onClick={() => onSwitch(suggestion)}
            className="bm-focus rounded-sm font-medium text-link hover:underline"
          >
            Switch to {DESTINATION_LABEL[suggestion]}
          </button>
        </>
      ) : (
        DESTINATION_EXPLANATION[destination]
      )}
    </p>
  );
}
