'use client';

import { useState } from 'react';
import { APP_TYPE_META } from '@/common/apps/app-kinds';
import { appTypeMeta, resolveAppTypeKey } from '@/common/apps/app-types.pure';
import { Manifests } from '@/common/records/app-type';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { useEntered } from '@/src/components/common/use-entered';
import type { CreateAppState } from '@/src/components/conversation/use-create-app';
import {
  ErrorNote,
  Field,
  Form,
  Input,
  Modal,
  PrimaryAction,
  QuietAction,
  Textarea,
} from '@/src/components/kit';
import { offerFocus } from '@/src/components/kit/stray-clicks';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { type NewAppChoice, newAppChoices } from './app-catalog.pure';
import { CreateAppSteps } from './create-app-steps';
import { useAppTypeCatalog } from './use-app-type-catalog';

/** Which stack the app starts from. A web app needs none. */
interface AppManifestChoice {
  /**
   * Left undefined as a whole for a web app; for other types the dialog copies these fields from
   * the chosen kind.
   */
  manifestId?: string;
  variantId?: string;
  framework?: string;
  stackId?: string;
}

export interface NewAppDialogProps {
  onClose: () => void;
  /** The choice is made. The dialog stays until the caller takes it away, and shows how far the app is. */
  onCreate: (type: string, manifest: AppManifestChoice | undefined, name: string, request: string) => void;
  /** Also asks what the app should do, as the first request to the team, which waits under this name. It may stay empty. */
  requestDraft?: string;
  /**
   * Applies to the first try only; after a refusal the same button reads "Try again".
   */
  confirmLabel?: string;
  /**
   * With nothing here the dialog shows its own two steps. With a state it shows the progress view,
   * except for an error that has no `appId`, which returns to the name form.
   */
  progress?: CreateAppState | null;
}

/** Asks what kind of app is wanted, then what it is called. Making it is up to the caller. */
export function NewAppDialog({
  onClose,
  onCreate,
  requestDraft,
  confirmLabel = 'Create',
  progress,
}: NewAppDialogProps) {
  // All hooks stand above the first `return`, because the component has several exits and React
  // needs the same hooks in the same order on each render.
  const { types } = useAppTypeCatalog();
  const { data } = useQuarnFetch('/manifests', { reads: Manifests });
  // Null shows the list of kinds, a value shows the name form. Going back sets it to null again,
  // while the request stays in its own state.
  const [chosen, setChosen] = useState<NewAppChoice | null>(null);
  const [name, setName] = useState('');
  const [request, setRequest] = useEntered(requestDraft ?? '', '', requestDraft !== undefined);
  // Holds the very progress object that was on screen when Back was pressed. It is compared by
  // identity, so it hides that one outcome and no later one.
  const [setAside, putAside] = useState<CreateAppState | null>(null);
  // Suppose a try is refused and Back is pressed: `progress` is still the refused state, equals
  // `setAside`, and `current` is null, so the next kind's form opens without the old error. Once
  // the caller hands over a new state object, the two differ and progress shows again.
  const current = progress === setAside ? null : progress;

  if (!chosen) {
    return (
      <Modal
        title="What do you want to add?"
        description="Pick what fits — the examples show what each one is for."
        onClose={onClose}
      >
        <ul className="space-y-2">
          {newAppChoices(types, data?.manifests ?? []).map((choice) => (
            <li key={choice.stackId}>
              <KindButton
                choice={choice}
                onClick={() => {
                  // The label becomes the first name, so the form can be confirmed at once.
                  // Picking another kind after Back replaces a name typed earlier.
                  setChosen(choice);
                  setName(choice.label);
                }}
              />
            </li>
          ))}
        </ul>
      </Modal>
    );
  }

  // The early return above has ruled out null, so the choice can be taken apart here.
  const { type, label, manifestId, framework, stackId } = chosen;
  // Shared by the form's submit, the primary button and the retry in the progress view, so a retry
  // sends the same type, name and request again.
  const confirm = () => {
    // The button is disabled for a blank name, but the form's submit and the retry come through
    // here too, so the check has to be repeated.
    if (!name.trim()) return;
    // The caller gets no stack for a web app, even if the chosen kind carries a `framework` or a
    // `stackId`.
    const manifest = type === 'web' ? undefined : { manifestId, framework, stackId };
    onCreate(type, manifest, name.trim(), request.trim());
  };
  // Without an app yet there is nothing to go on from, and another name may be what it takes.
  const refused = current?.phase === 'error' && !current.appId ? current.message : null;
  // The other phases, `done` among them, keep the progress view up until the caller removes the
  // dialog. An error with an `appId` lands here as well, since that app exists and only needs to
  // be finished.
  if (current && refused === null) {
    return (
      <AppInTheMaking
        name={name}
        onClose={onClose}
        progress={current}
        withRequest={request.trim() !== ''}
        onRetry={confirm}
      />
    );
  }
  // Serves both the first try and a refused one: after a refusal the typed name and request are
  // still in state, and the message appears below them.
  return (
    <Modal
      title={`Name your ${label.toLowerCase()}`}
      description="This is what you'll see in the sidebar, in its folder name, and above every conversation about it."
      lasts={requestDraft !== undefined && name === label}
      onClose={onClose}
      footer={
        <>
          <QuietAction
            className="mr-auto"
            onClick={() => {
              // Has to remember the outcome before the form opens again, or the refusal of the
              // previous kind would greet the next one. `undefined` becomes null because the state
              // holds nothing else for "none".
              putAside(current ?? null);
              setChosen(null);
            }}
          >
            Back
          </QuietAction>
          <PrimaryAction disabled={!name.trim()} onClick={confirm}>
            {refused === null ? confirmLabel : 'Try again'}
          </PrimaryAction>
        </>
      }
    >
      <Form onSubmit={confirm}>
        <Input
          autoFocus
          aria-label="Name"
          placeholder={label}
          maxLength={60}
          value={name}
          onFocus={({ target }) => {
            // Whoever pressed Enter twice on the kind hasn't seen the name yet.
            offerFocus(target);
            // The field starts out with the kind's label, so selecting it lets the first keystroke
            // replace the whole suggestion.
            target.select();
          }}
          onChange={(event) => setName(event.target.value)}
        />
        {requestDraft ? (
          <Field
            className="mt-4"
            label="What should it do?"
            hint="Your team starts on it once the app is there."
          >
            {(control) => (
              <Textarea
                {...control}
                rows={3}
                className="max-h-60"
                placeholder="Leave it empty to begin later."
                value={request}
                onChange={(event) => setRequest(event.target.value)}
              />
            )}
          </Field>
        ) : null}
        {refused === null ? null : <ErrorNote className="mt-3" reason={refused} />}
      </Form>
    </Modal>
  );
}

/**
 * Maps a phase to the step shown as current. `infra` stays `infra`; `done` becomes `agent` only
 * with a request, because the conversation is still being started then. Everything else is `code`,
 * including `error`: an error without an app never gets here, so the infrastructure step is
 * already behind it.
 */
const stepOf = ({ phase }: CreateAppState, withRequest: boolean) =>
  phase === 'infra' ? 'infra' : phase === 'done' && withRequest ? 'agent' : 'code';

/** Follows the app until it is there. Where only its code failed to come, it says so and goes on from there. */
function AppInTheMaking({
  name,
  progress,
  withRequest,
  onClose,
  onRetry,
}: {
  name: string;
  progress: CreateAppState;
  /**
   * True when the trimmed request isn't empty; it decides whether the steps include handing the
   * request to the team.
   */
  withRequest: boolean;
  onClose: () => void;
  onRetry: () => void;
}) {
  // Compared with null below instead of tested for truth, so an error whose message is empty still
  // counts as failed.
  const failure = progress.phase === 'error' ? progress.message : null;
  const failed = failure !== null;
  // Title, text, footer and steps all switch on `failed`. While work goes on there are no footer
  // buttons and the modal is marked busy; after a failure it can be closed or tried again.
  return (
    <Modal
      title={failed ? `Couldn't finish setting up ${name.trim()}` : `Creating ${name.trim()}`}
      description={
        failed
          ? 'The app is in your project; only its code hasn’t reached this computer. Try again here, or open the app later, which brings it too.'
          : 'This usually takes about 30 seconds. You can leave this open.'
      }
      busy={!failed}
      onClose={onClose}
      footer={
        failed ? (
          <>
            <QuietAction onClick={onClose}>Close</QuietAction>
            <PrimaryAction onClick={onRetry}>Try again</PrimaryAction>
          </>
        ) : null
      }
    >
      <CreateAppSteps at={stepOf(progress, withRequest)} failed={failed} withRequest={withRequest} />
      {failed ? <ErrorNote className="mt-3" reason={failure} /> : null}
    </Modal>
  );
}

function KindButton({ choice, onClick }: { choice: NewAppChoice; onClick: () => void }) {
  const { type, framework, label, experimental, description, examples } = choice;
  // May find no matching kind, in which case the button simply has no tooltip.
  const kind = resolveAppTypeKey(type, framework);
  return (
    <button
      type="button"
      title={kind ? APP_TYPE_META[kind].blurb : undefined}
      onClick={onClick}
      className="bm-focus flex w-full items-start gap-3 rounded-lg border px-3.5 py-3 text-left transition-colors hover:border-input hover:bg-accent"
    >
      <span
        className="grid size-9 shrink-0 place-items-center rounded-md"
        style={{ background: appTypeMeta(type, framework).accent.tint }}
      >
        <AppTypeIcon type={type} framework={framework} size={18} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="flex items-center gap-2 font-medium">
          {label}
          {experimental ? (
            <span className="rounded-sm bg-muted px-1.5 py-px font-medium text-2xs text-muted-foreground uppercase tracking-wide">
              Experimental
            </span>
          ) : null}
        </span>
        {description ? <span className="block text-muted-foreground">{description}</span> : null}
        {examples.length > 0 ? (
          <span className="mt-0.5 block text-faint text-xs">{examples.join(' · ')}</span>
        ) : null}
      </span>
    </button>
  );
}
