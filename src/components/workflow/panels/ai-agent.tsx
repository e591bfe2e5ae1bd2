/*
 * Describes the settings of an AI agent node as a list of fields and leaves drawing and changing
 * them to PanelForm. The keys of the input fields name the parameters they edit, such as
 * “instructions” or “temperature”.
 */
import type { NodePanelProps } from '@/src/components/workflow/canvas-records';
import { type PanelField, PanelForm } from './panel-form';

/**
 * Stands outside the component, so each render passes the same list. Placeholders such as 0.7 and
 * 4096 are hints in an empty box, not values that get stored.
 */
const AI_AGENT: readonly PanelField[] = [
  {
    kind: 'note',
    key: 'note',
    text: 'AI Agent node uses an LLM to process data, make decisions, and execute tools. Configure instructions, model, and available tools below.',
  },
  {
    kind: 'text',
    key: 'instructions',
    label: 'System Instructions',
    hint: "Define the AI agent's behavior, role, and constraints. Use variables to inject dynamic data.",
    variables: true,
    multiline: true,
    placeholder: 'You are a helpful assistant that processes workflow data...',
  },
  {
    kind: 'custom',
    key: 'model-heading',
    // A heading has no kind of its own among these fields, so it is drawn as a custom one.
    draw: () => <h3 className="-mb-2 font-semibold text-sm">Model Configuration</h3>,
  },
  { kind: 'text', key: 'model', label: 'Model', placeholder: 'e.g. gpt-4o, claude-sonnet-4-20250514' },
  { kind: 'text', key: 'provider', label: 'Provider', placeholder: 'e.g. openai, anthropic, openrouter' },
  {
    kind: 'row',
    key: 'settings',
    columns: '1fr 1fr',
    fields: [
      {
        kind: 'number',
        key: 'temperature',
        label: 'Temperature',
        placeholder: '0.7',
        step: 0.1,
        min: 0,
        max: 2,
      },
      { kind: 'number', key: 'maxTokens', label: 'Max Tokens', placeholder: '4096', min: 1 },
    ],
  },
  {
    kind: 'list',
    key: 'tools',
    label: 'Tools',
    add: 'Add',
    none: { title: 'No tools configured', note: 'Add tools to give the AI agent capabilities' },
    // The index starts at 0, so the first tool is headed “Tool 1”.
    heading: (_, index) => `Tool ${index + 1}`,
    // Makes a new object on each call, so two added tools never share one. The description starts
    // empty and has no field below.
    fresh: () => ({ type: '', name: '', description: '' }),
    fields: [
      {
        kind: 'text',
        key: 'type',
        label: 'Type of the tool',
        placeholder: 'Type (e.g. composio, http, mcp)',
      },
      { kind: 'text', key: 'name', label: 'Tool name', placeholder: 'Tool name', mono: true },
    ],
  },
];
/**
 * The fields come after the props, so nothing passed in can replace them.
 */
export const AiAgentNodePanel = (props: NodePanelProps) => <PanelForm {...props} fields={AI_AGENT} />;
