'use client';

import { toast } from 'sonner';
import { emailProblem } from '@/common/text/email-address.pure';
import { contactSales } from '@/src/actions/contact';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, Card, Field, Form, Input, Textarea, useBusy } from '@/src/components/kit';

/**
 * Draws the support form and sends what was typed as a message. Both fields are held by
 * `useEntered` under names of their own, and sending runs through `useBusy`, whose flag disables
 * the fields and changes the button meanwhile. A submit checks the address, then the message, and
 * only then calls `contactSales`; the outcome is told in a toast. The submit button is shared with
 * the training form.
 */
export function SupportForm() {
  const [email, setEmail] = useEntered('support email', '');
  const [message, setMessage] = useEntered('support message', '');

  const [sending, send] = useBusy(async () => {
    // The first problem wins, so one notice shows at a time. A message of spaces alone counts as
    // missing.
    const problem = emailProblem(email) ?? (message.trim() ? null : 'Please enter your message');
    if (problem) return void toast.error(problem);
    try {
      // Trimming serves only the check: " Hello " is sent with its spaces.
      await contactSales(email, message);
      toast.success("Message sent. We'll get back to you soon.");
      // Reached only when the call didn't throw. After a failure both texts stay, ready to be sent
      // again.
      setEmail('');
      setMessage('');
    } catch (error) {
      console.error('Failed to send message:', error);
      toast.error('Failed to send message. Please try again.');
    }
  });

  return (
    <Card className="p-5">
      <Form noValidate onSubmit={send} className="space-y-4">
        <div>
          <h2 className="font-medium">Send us a message</h2>
          <p className="text-muted-foreground">Fill out the form and we’ll get back to you.</p>
        </div>
        <Field label="Email address">
          {(control) => (
            <Input
              {...control}
              type="email"
              autoComplete="email"
              placeholder="Enter your email address"
              disabled={sending}
              value={email}
              onChange={({ target }) => setEmail(target.value)}
            />
          )}
        </Field>
        <Field label="Message">
          {(control) => (
            <Textarea
              {...control}
              rows={5}
              className="max-h-96 min-h-28"
              placeholder="Tell us about your project, questions, or how we can help…"
              disabled={sending}
              value={message}
              onChange={({ target }) => setMessage(target.value)}
            />
          )}
        </Field>
        <SendRequestButton
          sending={sending}
          label="Send message"
          disabled={!email.trim() || !message.trim()}
        />
      </Form>
    </Card>
  );
}

/**
 * Has no click handler: it submits the form around it, so pressing Enter in a field takes the same
 * path.
 */
export function SendRequestButton({
  sending,
  label,
  disabled,
}: {
  sending: boolean;
  label: string;
  /**
   * Left out by the training form, whose button can then be pressed with gaps and answers with a
   * notice of what is missing.
   */
  disabled?: boolean;
}) {
  return (
    <Button type="submit" disabled={disabled} loading={sending}>
      {sending ? 'Sending…' : label}
    </Button>
  );
}
