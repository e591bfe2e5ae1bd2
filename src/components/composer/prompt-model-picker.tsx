'use client';

import ModelPicker, { type ModelPickerProps } from '@/src/components/agents/local-agent-models';
import { usePromptInput } from './prompt-input';

/** Chooses what runs the prompt that it belongs to. Whoever has chosen goes on writing. */
export function PromptModelPicker(props: Omit<ModelPickerProps, 'onClosed'>) {
  const { focusField } = usePromptInput();
  return <ModelPicker compact {...props} onClosed={() => focusField.current?.()} />;
}
