'use client';

import { type KeyboardEvent, useState } from 'react';
import { to } from '@/common/daemon/routes';
import { Customer, type Deal, type PipelineStage } from '@/common/records/commerce';
import { emailProblem } from '@/common/text/email-address.pure';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { Button, Field, Input } from '@/src/components/kit';
import { textForm } from '@/src/components/records/cell-format.pure';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { centsProblem, currencyProblem, worthOfCents } from '@/src/components/records/money.pure';
import {
  type FieldSpec,
  initialRecordValues,
  recordBody,
  valuesProblem,
} from '@/src/components/records/record-body.pure';
import { ChoiceField, RecordFields } from '@/src/components/records/record-fields';
import { saveRecord, useRecords } from '@/src/components/records/use-records';
import { useWrite } from '@/src/components/records/use-write';
import { WriteProblemNote } from '@/src/components/records/write-problem-note';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { currencyOf, customerChoices, formerCustomer } from './commerce-records';

/**
 * A function, because the choice of stages depends on the pipeline. The stages are copied before
 * sorting, since sort works in place and would reorder the caller's array.
 */
const fieldsWith = (stages: readonly PipelineStage[]): FieldSpec[] => [
  { key: 'title', required: true, placeholder: 'Deal name', wide: true },
  { key: 'description', type: 'textarea' },
  {
    key: 'stage_id',
    label: 'Stage',
    type: 'select',
    options: [...stages]
      .sort((a, b) => a.position - b.position)
      .map(({ id, name }) => ({ value: id, label: name })),
  },
  { key: 'expected_close_at', label: 'Expected close', type: 'date', placeholder: 'YYYY-MM-DD' },
  {
    key: 'amount',
    label: 'Value (cents)',
    type: 'number',
    placeholder: '0',
    // The amount is typed in cents, so the hint shows what it is worth in the currency chosen at
    // that moment. While none is entered, currencyOf falls back to USD.
    hint: ({ amount = '', currency }) => worthOfCents(amount, currencyOf(currency)),
  },
  { key: 'currency', type: 'currency', placeholder: 'usd' },
  { key: 'source', placeholder: 'Where it came from' },
  { key: 'assigned_to', label: 'Assigned to' },
];

/**
 * Kept out of fieldsWith because the customer is picked in a field of its own below. It is still
 * needed for the initial values, so that `customer_id` is among them.
 */
const CUSTOMER: FieldSpec = { key: 'customer_id' };
/**
 * Stands among the ids in the customer list as the value of "+ New customer…". It only opens the
 * form for a new one and is never set as `customer_id`.
 */
const NEW = 'new customer';
const NOBODY = { name: '', email: '', company_name: '' };

export function DealEditor({
  projectId,
  deal,
  stages,
  pipelineId,
  defaultCurrency,
  onClose,
  onSaved,
}: {
  projectId: string;
  deal: Deal | null;
  stages: readonly PipelineStage[];
  /**
   * Sent only when a deal is created; saving an existing deal leaves its pipeline alone.
   */
  pipelineId: string | null;
  defaultCurrency: string | null | undefined;
  onClose: () => void;
  onSaved: () => void;
}) {
  const { all, isRead } = useRecords(to('/projects/:projectId/customers', { projectId }), Customer);
  // Customers made in this dialog, kept here because the list that was read may not contain them
  // yet.
  const [created, setCreated] = useState<Customer[]>([]);
  const [asked, setAsked] = useState(false);
  // The half-typed customer has a draft of its own beside that of the deal, and like that one only
  // while the deal is new.
  const added = useDialogChanges(deal ? null : `new customer of a deal ${projectId}`, NOBODY);
  // The form also opens when a kept draft has edits, so that a customer begun earlier is in view
  // again and not left behind unseen.
  const naming = asked || added.edits !== null;
  // The day is what is edited; it is stored with a time.
  const existing = deal && { ...deal, expected_close_at: textForm(deal.expected_close_at).slice(0, 10) };
  // The stages only affect the options and not the keys, so an empty list will do for the initial
  // values. A new deal starts with nothing but the default currency.
  const {
    shown: values,
    set,
    clear,
  } = useDialogChanges(
    deal ? null : `new deal ${projectId}`,
    initialRecordValues([...fieldsWith([]), CUSTOMER], existing ?? { currency: defaultCurrency }),
  );
  const { busy, problem, write, refuse } = useWrite();
  const fields = fieldsWith(stages);

  const save = async () => {
    // The first problem found is the one shown: the amount, then the currency, then the general
    // rules of the fields.
    const wrong =
      centsProblem(values.amount ?? '') ??
      currencyProblem(values.currency) ??
      valuesProblem(fields, values, existing);
    if (wrong) return refuse(wrong);
    // Saving now would close the dialog and lose the customer being typed, without the deal ever
    // being linked to them.
    if (naming) return refuse('Add the new customer first, or cancel that.');
    // The customer is sent only if the choice differs from what is stored. Going from one to "—
    // none —" sends null, which removes the link; a new deal left without a customer sends nothing
    // about it.
    const body = {
      ...recordBody(fields, values, existing),
      ...(values.customer_id !== textForm(deal?.customer_id) && { customer_id: values.customer_id || null }),
      ...(!deal && pipelineId && { pipeline_id: pipelineId }),
    };
    const done = await write(
      () => saveRecord(projectId, 'sales/deals', deal?.id, body),
      deal ? 'Failed to save changes.' : 'Failed to create record.',
    );
    if (!done) return;
    clear?.();
    onSaved();
    onClose();
  };
  // Both have to be reset, as either one keeps the form open: `asked` by itself, and the draft
  // through its edits.
  const endNaming = () => {
    setAsked(false);
    added.set(NOBODY);
  };
  // Once the list has been read again it may contain a customer created here. The one from the
  // list is then used, so that nobody is offered twice.
  const known = [...all, ...created.filter(({ id }) => !all.some((other) => other.id === id))];
  return (
    <EditorDialog
      title={deal ? `Edit ${deal.title}` : 'New deal'}
      about={deal?.id}
      busy={busy}
      problem={problem}
      submitLabel={deal ? 'Save changes' : 'Create deal'}
      onSubmit={save}
      onClose={onClose}
      onCancel={
        clear &&
        (() => {
          // Cancelling drops both drafts; if only the deal's were cleared, the next new deal would
          // open with the abandoned customer.
          clear();
          added.clear?.();
        })
      }
    >
      <RecordFields fields={fields} values={values} onChange={(key, value) => set({ [key]: value })} />
      <div className="mt-3.5">
        {naming ? (
          <NewCustomer
            projectId={projectId}
            values={added.shown}
            onChange={(fields) => {
              // Also while a name that was kept is written over.
              setAsked(true);
              added.set(fields);
            }}
            onClose={endNaming}
            onCreated={(customer) => {
              // The customer joins the known ones together with being chosen, so the field can
              // show the name at once instead of a placeholder for an id it does not know.
              setCreated([...created, customer]);
              set({ customer_id: customer.id });
              endNaming();
            }}
          />
        ) : (
          <Field label="Customer">
            {(control) => (
              <ChoiceField
                {...control}
                value={values.customer_id ?? ''}
                onChange={(next) => (next === NEW ? setAsked(true) : set({ customer_id: next }))}
                options={[
                  { value: '', label: '— none —' },
                  ...customerChoices(known, values.customer_id, isRead, formerCustomer(deal)),
                  { value: NEW, label: '+ New customer…' },
                ]}
              />
            )}
          </Field>
        )}
      </div>
    </EditorDialog>
  );
}

/** A customer made on the way, without leaving the deal. */
function NewCustomer({
  projectId,
  values,
  onChange,
  onClose,
  onCreated,
}: {
  projectId: string;
  /**
   * The values belong to DealEditor, which keeps them in the draft; this component holds only the
   * state of its own request.
   */
  values: typeof NOBODY;
  onChange: (fields: Partial<typeof NOBODY>) => void;
  onClose: () => void;
  onCreated: (customer: Customer) => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write, refuse } = useWrite();
  const add = async () => {
    // The first word is the first name and all the rest the last name: "Ana Maria Liepa" gives
    // "Ana" and "Maria Liepa". A blank name splits into one empty string, which the next line
    // refuses.
    const [first_name, ...others] = values.name.trim().split(/\s+/);
    if (!first_name) return refuse('Name is required.');
    const last_name = others.join(' ');
    const [email, company_name] = [values.email.trim(), values.company_name.trim()];
    // An empty email is allowed and skips the check; it is then left out of the body, as are an
    // empty last name and company.
    const wrong = email && emailProblem(email);
    if (wrong) return refuse(wrong);
    const body = {
      first_name,
      ...(last_name && { last_name }),
      ...(email && { email }),
      ...(company_name && { company_name }),
    };
    const reply = await write(async () => {
      const path = to('/projects/:projectId/customers', { projectId });
      return call({ path, method: 'POST', body, reads: Customer });
    }, 'Couldn’t create customer.');
    // The id comes from the reply. What was sent is laid over it, so the name is there for the
    // list even if the reply does not repeat it.
    if (reply) onCreated({ ...(reply.data as Customer), ...body });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    // It would save the deal.
    event.preventDefault();
    // Enter does not go through the button, which is disabled while busy, so it needs this check
    // to keep a second press from creating the customer twice.
    if (!busy) void add();
  };
  // Reports just the key that changed; the draft in DealEditor merges it with the others.
  const field = (key: keyof typeof values, label: string, autoFocus = false) => (
    <Input
      autoFocus={autoFocus}
      aria-label={label}
      placeholder={label}
      value={values[key]}
      onKeyDown={onKeyDown}
      onChange={({ target }) => onChange({ [key]: target.value })}
    />
  );
  return (
    <fieldset className="space-y-2 rounded-md border bg-surface p-3">
      <legend className="sr-only">New customer</legend>
      {field('name', 'Name', true)}
      <div className="grid grid-cols-2 gap-2">
        {field('email', 'Email (optional)')}
        {field('company_name', 'Company (optional)')}
      </div>
      <div className="flex items-center justify-end gap-2">
        <div className="mr-auto">
          <WriteProblemNote problem={problem} />
        </div>
        <Button size="xs" variant="ghost" disabled={busy} onClick={onClose}>
          Cancel
        </Button>
        <Button size="xs" variant="outline" onClick={() => void add()} loading={busy}>
          Add customer
        </Button>
      </div>
    </fieldset>
  );
}
