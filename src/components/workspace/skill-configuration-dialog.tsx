'use client';

import { Button, Field, Form, Modal, ValueInput } from '@/src/components/kit';
import { isSecretName } from './skill-registry.pure';

/** Asks for what a skill has to know before it is installed. */
export function SkillConfigurationDialog({
  skill,
  variables,
  values,
  onChange,
  onCancel,
  onConfirm,
}: {
  skill: string;
  /** Names, each with what it stands for. */
  variables: Readonly<Record<string, string>>;
  /**
   * May lack names that have no value yet; those count as empty.
   */
  values: Readonly<Record<string, string>>;
  /**
   * Gets the complete new record, not just the changed name. The caller owns the values and has to
   * pass them back in.
   */
  onChange: (values: Record<string, string>) => void;
  onCancel: () => void;
  onConfirm: () => void;
}) {
  // Each name needs more than blanks: with A as ' ' and B as 'x' the form isn't complete. Without
  // any variables it is complete at once.
  const complete = Object.keys(variables).every((name) => values[name]?.trim());
  // The button lies outside the form and is tied to it by the id "skill-configuration", so the two
  // ids must stay equal. Submitting checks completeness once more before it confirms.
  return (
    <Modal
      title="Configuration Required"
      description={`${skill} needs the following to work`}
      onClose={onCancel}
      action={
        <Button size="sm" type="submit" form="skill-configuration" disabled={!complete}>
          Install Skill
        </Button>
      }
    >
      <Form id="skill-configuration" className="space-y-4" onSubmit={() => complete && onConfirm()}>
        {Object.entries(variables).map(([name, description]) => (
          <Field key={name} label={name} hint={description}>
            {(control) => (
              <ValueInput
                {...control}
                masked={isSecretName(name)}
                placeholder={description}
                value={values[name] ?? ''}
                onChange={({ target }) => onChange({ ...values, [name]: target.value })}
              />
            )}
          </Field>
        ))}
      </Form>
    </Modal>
  );
}
