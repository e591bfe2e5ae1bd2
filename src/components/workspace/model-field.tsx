import ModelPicker from '@/src/components/agents/local-agent-models';

/** What an agent, or the tasks of a piece of standing work, run on. */
export const ModelField = ({ model, onChange }: { model?: string; onChange: (model: string) => void }) => (
  <div className="flex flex-col items-start gap-1.5">
    <span className="font-medium text-sm">Model</span>
    <ModelPicker
      label="Model"
      dropDirection="down"
      className="max-w-full border border-input bg-raised hover:bg-raised"
      selectedModel={model ?? ''}
      onModelChange={onChange}
    />
  </div>
);
