/*
 * Puts a model's cards before the user as steps of a task and carries the answers back to the
 * model. `show` checks the request, adds a step and, where the card asks something, registers a
 * callback under the step's id and polls until `passOnAnswer` has called it or the task is over.
 * Secrets in an answer are swapped for placeholders before the model reads it, and `withSecrets`
 * and `withoutSecrets` translate between the two afterwards. `close` ends this: it drops the
 * callbacks and forgets the secrets.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { replaceSecrets } from '@/common/cards/card-answer.pure';
import { isRecord } from '@/common/daemon/json.pure';
import { addTaskStep, changeAiTask, TASK_OVER, waitpoint } from './ai-tasks';
import type { Cloud } from './cloud';
import type { ModelTool } from './cloud-model';
import type { AiTaskRow } from './rows';

/** Cards with which agents report and ask inside a task, and the way of an answer to the agent that waits for it. */

interface Card {
  genui_type: string;
  genui_data: Record<string, unknown>;
}

export interface CardAnswer {
  action_type: string;
  action_data: Record<string, unknown>;
}

/**
 * Shared by every `Cards` in the process and keyed by step id. An answer for a step without an
 * entry, such as one after `close`, is dropped silently by `passOnAnswer`.
 */
const waiting = new Map<string, (answer: CardAnswer) => void>();

/** Tells the agent that shows the card of a step what was answered. */
export const passOnAnswer = (step: string, answer: CardAnswer) => waiting.get(step)?.(answer);

/** Whether a card wants an answer, or only wants to be read. */
function asksSomething({ genui_type: type, genui_data: data }: Card): boolean {
  if (type === 'display') return Array.isArray(data.actions) && data.actions.length > 0;
  if (type === 'report' || type === 'progress') return data.wait_for_action === true;
  // Types not named here, such as `form` or `command`, ask in any case. A comparison asks when
  // `select_mode` is "single", even with `wait_for_action` left out; only an explicit false turns
  // it into something to read.
  return type !== 'comparison' || (data.select_mode === 'single' && data.wait_for_action !== false);
}

/**
 * The keys are the list of card types: they fill the tool's description, its `enum` and the check
 * in `cardFrom`. A type added here also counts as asking unless `asksSomething` handles it.
 */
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
const cardFrom = ({ type, data }: Record<string, unknown>): Card | null =>
  typeof type === 'string' && Object.hasOwn(SHAPES, type) && isRecord(data)
    ? { genui_type: type, genui_data: data }
    : null;

/** A value of JSON with every text in it changed. */
const changeTexts = <T>(value: T, change: (text: string) => string): T =>
  JSON.parse(JSON.stringify(value), (_, entry) => (typeof entry === 'string' ? change(entry) : entry));

/** The cards that an agent shows in one task. Its model learns the answers, but of a secret only where it belongs. */
export class Cards {
  /** What the user said unasked, for the model's next turn. */
  readonly news: string[] = [];
  /**
   * From placeholder to value, as in `{{secret:KEY}}` to what the user typed. A second answer with
   * the same name overwrites the first, so the placeholder then stands for the newer value.
   */
  private readonly secrets = new Map<string, string>();
  /**
   * Steps whose callbacks this instance registered, so that `close` removes its own entries from
   * the shared map and leaves those of other tasks.
   */
  private readonly shown: string[] = [];

  constructor(
    private readonly cloud: Cloud,
    private readonly taskId: string,
  ) {}

  /** Shows what a model asked for. Answers what the user said, once they have. */
  async show(asked: Record<string, unknown>): Promise<string> {
    const card = cardFrom(asked);
    if (!card) return 'There is no such card. Name one of the types, and give its data.';
    const title = String(card.genui_data.title ?? 'Card');
    const asks = asksSomething(card);
    const metadata = { ...card };
    // A card that is only read is finished as soon as it is shown; one that asks stays open while
    // the agent waits.
    const status = asks ? 'in_progress' : 'completed';
    const step = addTaskStep(this.cloud, this.taskId, 'genui', title, status, { metadata });
    if (!asks) return 'The user can see it.';
    waitpoint(this.cloud, step);
    let answer: CardAnswer | undefined;
    this.shown.push(step.id);
    // The callback stays registered after the first answer. The first one ends the loop below; a
    // later one can no longer be returned from `show`, so it goes to `news`.
    waiting.set(step.id, (given) => {
      if (answer) this.news.push(`The user changed the answer to “${title}”: ${this.told(card, given)}`);
      else answer = given;
    });
    this.move('waiting_human');
    while (!answer) {
      await sleep(200);
      // Checked right after the sleep, so a task that ended meanwhile wins over an answer that
      // came in the same interval. Returning before `move` keeps the ended task from being set
      // back to `in_progress`.
      if (this.isOver) return '';
    }
    this.move('in_progress');
    return this.told(card, answer);
  }

  private get task(): AiTaskRow | undefined {
    return this.cloud.store.get('ai_task', this.taskId);
  }

  /**
   * A row that is gone counts as over too, which lets a waiting `show` end when the task is
   * deleted.
   */
  private get isOver(): boolean {
    return !this.task || TASK_OVER.includes(this.task.status);
  }

  private move(status: AiTaskRow['status']): void {
    changeAiTask(this.cloud, this.task!, { status });
  }

  /**
   * Has a side effect: it stores each secret it finds before handing out the placeholder. Without
   * that, `withSecrets` would have nothing to put back.
   */
  private told(card: Card, { action_type, action_data }: CardAnswer): string {
    const shown = replaceSecrets(card, action_data, (name, value) => {
      const place = `{{secret:${name}}}`;
      this.secrets.set(place, value);
      return place;
    });
    return JSON.stringify({ action_type, ...shown });
  }

  withSecrets<T>(value: T): T {
    return this.replace(value, ([place, secret]) => [place, secret]);
  }

  withoutSecrets<T>(value: T): T {
    return this.replace(value, ([place, secret]) => [secret, place]);
  }

  /**
   * Changes texts at any depth, but not the keys of objects, and returns a copy made through JSON.
   * The replacement is passed as a function because a plain string would have sequences like `$&`
   * in a secret interpreted by `replaceAll`.
   */
  private replace<T>(value: T, pair: (entry: [string, string]) => [string, string]): T {
    const pairs = [...this.secrets].map(pair);
    return changeTexts(value, (text) =>
      pairs.reduce((rest, [from, to]) => rest.replaceAll(from, () => to), text),
    );
  }

  /**
   * After this, placeholders are no longer resolved, so it belongs after the last use of
   * `withSecrets`.
   */
  close(): void {
    for (const step of this.shown) waiting.delete(step);
    this.secrets.clear();
  }
}
