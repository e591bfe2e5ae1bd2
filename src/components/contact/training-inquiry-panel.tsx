'use client';

import { useState } from 'react';
import { toast } from 'sonner';
import { contactSales } from '@/src/actions/contact';
import { useEntered } from '@/src/components/common/use-entered';
import { Card, Field, Form, Input, Textarea, useBusy } from '@/src/components/kit';
import { type Inquiry, inquiryMessage, inquiryProblem } from './inquiry.pure';
import { SendRequestButton } from './support-form';

/**
 * Draws the training inquiry form and, once a letter is sent, a thank-you in its place. Submitting
 * checks the fields first, then turns them into one text and sends it through the same action as
 * the support form. All five fields live in one object kept by `useEntered`, while `sentBy`
 * decides between form and thanks. This constant is both the starting value and what the form
 * returns to, so it must not be changed in place; each edit makes a new object.
 */
const EMPTY: Inquiry = { name: '', email: '', company: '', teamSize: '', details: '' };

export function TrainingInquiryPanel({ shown }: { shown: boolean }) {
  const [inquiry, setInquiry] = useEntered('training inquiry', EMPTY);
  /** The address that it was sent with. */
  const [sentBy, setSentBy] = useState<string | null>(null);
  // Leaving the panel ends the thanks, so whoever comes back finds an empty form. React allows
  // setting state while rendering if a condition ends it: after this `sentBy` is null and the test
  // fails. A letter that arrives while another panel is open is therefore told by the toast alone.
  if (sentBy !== null && !shown) setSentBy(null);

  const [sending, send] = useBusy(async () => {
    try {
      await contactSales(inquiry.email, inquiryMessage(inquiry));
      // Kept apart from the inquiry, which the next line empties while the thanks still name the
      // address.
      setSentBy(inquiry.email);
      setInquiry(EMPTY);
      toast.success("Thanks — we'll be in touch shortly.");
    } catch (error) {
      console.error('Failed to submit training inquiry:', error);
      // The inquiry is untouched at this point, so a second try sends the same answers.
      toast.error('Something went wrong. Please try again.');
    }
  });
  // Checks before `send`, so a form with gaps never enters the busy state.
  const submit = () => {
    const problem = inquiryProblem(inquiry);
    if (problem) toast.error(problem);
    else void send();
  };

  // Called as a function and not used as a component: a component defined in here would be a new
  // type on each render, and React would remount the input and lose the focus at every key. The
  // spread keeps the other four fields when one changes.
  const line = (key: keyof Inquiry, label: string, placeholder: string, type = 'text') => (
    <Field label={label} className="flex-1">
      {(control) => (
        <Input
          {...control}
          type={type}
          placeholder={placeholder}
          disabled={sending}
          value={inquiry[key]}
          onChange={({ target }) => setInquiry({ ...inquiry, [key]: target.value })}
        />
      )}
    </Field>
  );

  return (
    <div className="max-w-2xl space-y-5">
      <p className="text-base">
        Hands-on workshops for your team: building AI Employees, automating workflows, and administering
        Brimlet safely — scoped to the roles who’ll actually use it (ops, engineering, IT/security).
      </p>
      <Card className="p-5">
        {sentBy !== null ? (
          <div role="status">
            <p className="font-medium text-base">Thanks for reaching out.</p>
            <p className="mt-1 text-muted-foreground">Someone from our team will follow up at {sentBy}.</p>
          </div>
        ) : (
          <Form noValidate onSubmit={submit} className="space-y-4">
            <div>
              <h2 className="font-medium">Tell us about your team</h2>
              <p className="text-muted-foreground">We’ll get back to you within a couple of business days.</p>
            </div>
            {line('name', 'Full name', 'Ada Lovelace')}
            {line('email', 'Work email', 'ada@acme.com', 'email')}
            <div className="flex gap-4">
              {line('company', 'Company', 'Acme Inc.')}
              {line('teamSize', 'Team size', 'e.g. 50-200')}
            </div>
            <Field label="What are you looking to do?">
              {(control) => (
                <Textarea
                  {...control}
                  rows={4}
                  className="max-h-96 min-h-24"
                  placeholder="e.g. training for 20 engineers, onboarding an ops team, admin/security training ahead of a rollout…"
                  disabled={sending}
                  value={inquiry.details}
                  onChange={({ target }) => setInquiry({ ...inquiry, details: target.value })}
                />
              )}
            </Field>
            <SendRequestButton sending={sending} label="Submit" />
          </Form>
        )}
      </Card>
    </div>
  );
}
