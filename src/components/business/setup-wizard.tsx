'use client';

import { Check, ChevronLeft, ChevronRight } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { BusinessSettings } from '@/common/records/business';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, cn, Modal } from '@/src/components/kit';
import { readingProblem } from '@/src/components/records/editor-dialog';
import { useWrite } from '@/src/components/records/use-write';
import { WriteProblemNote } from '@/src/components/records/write-problem-note';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { colorProblem } from './brand-colors';
import { firstProfile, hasColors } from './profile-body.pure';
import { configBody, EMPTY_SETUP, type SetupForm } from './setup-form.pure';
import { BasicsStep, BrandStep, CapabilitiesStep, ReviewStep } from './setup-steps';
import { useBusinessProfile } from './use-business-config';

/**
 * The position in this list is the number that `at` holds: 0 is BasicsStep, 3 is ReviewStep.
 * `finish` sends the user to 0 when the business type is missing, so the step that asks for it has
 * to stay first.
 */
const STEPS = [
  { label: 'Business', Step: BasicsStep },
  { label: 'Capabilities', Step: CapabilitiesStep },
  { label: 'Brand', Step: BrandStep },
  { label: 'Review', Step: ReviewStep },
];

/**
 * One shared object, because the dialog compares `entered` with it by identity to tell whether
 * something was filled in. A fresh `{}` in its place would count as filled.
 */
const NOTHING: Partial<SetupForm> = {};

/** Four steps that tell what kind of business a project is. */
export function BusinessSetupWizard({
  projectId,
  onClose,
  onDone,
}: {
  projectId: string;
  onClose: () => void;
  onDone: () => void;
}) {
  const call = useQuarnAction();
  const [at, setAt] = useState(0);
  const [entered, setEntered] = useEntered(`business setup ${projectId}`, NOTHING);
  // Whatever was entered wins over the defaults, and a field that is absent falls back to
  // EMPTY_SETUP, so the steps get a whole form even from a partial record.
  const form = { ...EMPTY_SETUP, ...entered };
  const { busy, problem, write, refuse } = useWrite();
  const { reload } = useBusinessProfile(projectId);
  // The sum of the differences that steps report through `onUploads`. Above zero it disables
  // Continue and Finish setup, though not Back, so a step has to take back whatever it added, also
  // when an upload fails.
  const [uploads, setUploads] = useState(0);
  const content = useRef<HTMLElement>(null);
  // The index stays within 0 to 3: Back lowers it only when it is not 0, and the last step offers
  // Finish setup in place of Continue.
  const { Step } = STEPS[at]!;
  const last = at === STEPS.length - 1;
  // Whoever moves by keyboard goes on in the new step: at once, or it would be taken from what they chose there.
  const shown = useRef(at);
  useLayoutEffect(() => {
    // On the first run both are equal, so opening the dialog does not move the focus into the
    // section.
    if (shown.current === at) return;
    shown.current = at;
    // A section takes no focus by itself; its `tabIndex` of -1 allows this call without adding a
    // stop for the Tab key.
    content.current?.focus();
    content.current?.scrollIntoView({ block: 'start' });
  }, [at]);

  // Nothing is checked on the way back, so a half-filled step can be left. The message goes too,
  // as it spoke of the step being left.
  const goBack = () => {
    refuse(null);
    setAt(at - 1);
  };
  // Cancel on the first step and a finished setup come through here. The dialog's own `onClose`
  // calls the caller's `onClose` directly and does not reset what was entered.
  const forget = () => {
    setEntered(NOTHING);
    onClose();
  };
  /** To the next step, or to the field that holds something wrong. */
  const goOn = () => {
    const section = content.current!;
    const wrongColor = Step === BrandStep && colorProblem(form.colors);
    // A problem read from the fields comes before one with the colours, so with both present the
    // colours are reported on a later try. On steps other than Brand `wrongColor` is false, which
    // ends as null here.
    const wrong = readingProblem(section) || wrongColor || null;
    refuse(wrong);
    if (!wrong) return setAt(at + 1);
    if (wrong === wrongColor) section.querySelector<HTMLElement>('[aria-invalid]')?.focus();
  };
  const finish = async () => {
    // Finish setup is not disabled by a missing type, as Continue is, so it is checked once more
    // before anything is sent.
    if (!form.business_type) {
      refuse('Business type is required.');
      return setAt(0);
    }
    const settings = to('/projects/:projectId/business-settings', { projectId });
    const saveProfile = async () => {
      // Colours are stored as one: those that came with a design stay, or none is touched.
      const stored = await call({ path: settings, reads: BusinessSettings });
      // An empty object means that nothing is stored yet; null means that the read failed, and
      // `firstProfile` then leaves the colours out.
      const known = stored.ok ? (stored.data ?? {}) : null;
      const profile = firstProfile(form.profile, form.colors, known);
      const isEmpty = Object.keys(profile).length === 0;
      // With nothing to send there is no request, and that counts as saved.
      const saved = isEmpty || (await call({ path: settings, method: 'PUT', body: profile })).ok;
      reload();
      // If the read failed and the user entered a tagline and a primary colour, the tagline is
      // sent and “colours” is reported as lost. If the PUT fails as well, “brand details” covers
      // both.
      const lost = !saved ? 'brand details' : !known && hasColors(form.colors) ? 'colours' : null;
      if (lost)
        toast.error(`Your business is set up, but its ${lost} couldn’t be saved.`, {
          description: 'Add them on the overview, under “Brand & contact”.',
        });
    };
    const saved = await write(async () => {
      const config = to('/projects/:projectId/business-config', { projectId });
      const reply = await call({ path: config, method: 'PUT', body: configBody(form) });
      // The profile follows only once the config is accepted, and the config's reply alone decides
      // the outcome: a lost profile gives a toast, yet the wizard still closes.
      if (reply.ok) await saveProfile();
      return reply;
    }, 'Failed to save business profile.');
    if (!saved) return;
    onDone();
    forget();
  };
  return (
    <Modal
      title="Set up your business"
      width="wide"
      busy={busy}
      filled={entered !== NOTHING}
      lasts
      onClose={onClose}
      footer={
        <>
          {/* Buttons of their own in each step: the second half of a double click would go one further. */}
          <Button
            key={`back from ${at}`}
            size="sm"
            variant="ghost"
            disabled={busy}
            onClick={() => (at === 0 ? forget() : goBack())}
          >
            {at === 0 ? null : <ChevronLeft aria-hidden="true" />}
            {at === 0 ? 'Cancel' : 'Back'}
          </Button>
          <div className="ml-auto min-w-0 pr-2">
            <WriteProblemNote problem={problem} />
          </div>
          {last ? (
            <Button key="finish" size="sm" disabled={uploads > 0} onClick={finish} loading={busy}>
              {busy ? 'Saving…' : 'Finish setup'}
            </Button>
          ) : (
            <Button
              key={`on from ${at}`}
              size="sm"
              disabled={!form.business_type || uploads > 0}
              onClick={goOn}
            >
              {at === STEPS.length - 2 ? 'Review' : 'Continue'}
              <ChevronRight aria-hidden="true" />
            </Button>
          )}
        </>
      }
    >
      <section ref={content} tabIndex={-1} aria-label={STEPS[at]!.label} className="min-h-96 outline-none">
        <Progress at={at} />
        <Step
          projectId={projectId}
          form={form}
          onChange={(change) => {
            // What was wrong is mended, or will be found again when the step is left.
            refuse(null);
            setEntered((known) => change({ ...EMPTY_SETUP, ...known }));
          }}
          onUploads={(more) => setUploads((count) => count + more)}
        />
      </section>
    </Modal>
  );
}

/**
 * With `at` at 2, the first two steps show a check mark, the third its number 3 as the current
 * one, and the fourth a faint 4.
 */
function Progress({ at }: { at: number }) {
  return (
    <ol className="mb-6 flex items-center gap-2">
      {STEPS.map(({ label }, step) => (
        <li
          key={label}
          aria-current={step === at ? 'step' : undefined}
          className={cn('flex items-center gap-2', step > 0 && 'flex-1')}
        >
          {step > 0 ? <span className="h-px flex-1 bg-border" /> : null}
          <span
            className={cn(
              'grid size-6 place-items-center rounded-full border font-medium text-xs',
              step <= at ? 'border-primary bg-primary text-primary-foreground' : 'text-faint',
              step < at && 'bg-primary-soft text-link',
            )}
          >
            {step < at ? <Check aria-label="Done" className="size-3.5" /> : step + 1}
          </span>
          <span className={cn('hidden sm:inline', step === at ? 'font-medium' : 'text-muted-foreground')}>
            {label}
          </span>
        </li>
      ))}
    </ol>
  );
}
