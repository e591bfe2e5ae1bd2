import { isRecord } from '@/common/daemon/json.pure';
import type { ModelTool } from './cloud-model';

/** Cards with which agents report and ask inside a task, and the way of an answer to the agent that waits for it. */

export interface Card {
  genui_type: string;
  genui_data: Record<string, unknown>;
}

export interface CardAnswer {
  action_type: string;
  action_data: Record<string, unknown>;
}

const waiting = new Map<string, (answer: CardAnswer) => void>();

/** Tells an agent of every answer to the card of a step, until it listens no more. */
export function listenForAnswers(step: string, tell: (answer: CardAnswer) => void): () => void {
  waiting.set(step, tell);
  return () => waiting.delete(step);
}

export const passOnAnswer = (step: string, answer: CardAnswer) => waiting.get(step)?.(answer);

/** Whether a card wants an answer, or only wants to be read. */
export function asksSomething({ genui_type: type, genui_data: data }: Card): boolean {
  if (type === 'display') return Array.isArray(data.actions) && data.actions.length > 0;
  if (type === 'report' || type === 'progress') return data.wait_for_action === true;
  return type !== 'comparison' || (data.select_mode === 'single' && data.wait_for_action !== false);
}

const SHAPES = {
  choice:
    '{choices: [{id, label, description?, badge?}], selection_mode?: "single", allow_custom?, min_selections?}',
  form: '{fields: [{name, label, type: "text"|"textarea"|"password"|"number"|"email"|"url"|"date"|"select"|"multi_select"|"radio"|"checkbox"|"slider", required?, options?: [{value, label}]}]}',
  secret_input:
    '{service_name, key_name, instructions?: [{text, url?}], save_location?: {path}, is_optional?}',
  comparison:
    '{items: [{id, label, description?, pros?: [text], cons?: [text]}], features?: [{name, values: {itemId: value}}], select_mode: "single"}',
  command: '{commands: [{command, label?}], working_directory?, allow_edit?, is_destructive?}',
  requirements:
    '{overall_status: "ready"|"issues_found", requirements: [{id, name, status: "installed"|"missing"|"outdated", current_version?, auto_installable?}]}',
  file_changes:
    '{base_path?, operations: [{id, action: "create"|"modify"|"delete"|"move"|"rename"|"copy", path, new_path?, selectable?, diff?: {before, after}}]}',
  report:
    '{sections: [{type: "table", headers: [{key, label}], rows: [{id, cells}]} | {type: "metrics", metrics: [{label, value, unit?}]} | {type: "list", items: [{text, detail?}]}], actions?: [{id, label}], wait_for_action?}',
  progress: '{stages: [{id, name, status: "pending"|"running"|"completed"|"failed", output?, error?}]}',
  display:
    '{variant?: "success"|"warning"|"error"|"tip", sections: [{type: "text", content} | {type: "code", code} | {type: "key_value", pairs: [{key, value}]}]}',
};

export const SHOW_CARD: ModelTool = {
  name: 'show_card',
  description: [
    'Shows the user a card and, where it asks something, waits for the answer. Every card takes title and description?. The other data by type:',
    ...Object.entries(SHAPES).map(([type, shape]) => `${type}: ${shape}`),
    'A secret comes as a placeholder like {{secret:KEY}}. Write the placeholder where the value belongs: your tools get the value itself.',
  ].join('\n'),
  parameters: {
    type: 'object',
    properties: { type: { type: 'string', enum: Object.keys(SHAPES) }, data: { type: 'object' } },
    required: ['type', 'data'],
  },
};

/** The card that a model asked for, or nothing when it isn't one. */
export function cardFrom({ type, data }: Record<string, unknown>): Card | null {
  return typeof type === 'string' && Object.hasOwn(SHAPES, type) && isRecord(data)
    ? { genui_type: type, genui_data: data }
    : null;
}
