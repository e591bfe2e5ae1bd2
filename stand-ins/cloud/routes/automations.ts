import { AiAutomation, ChatWebhookTrigger } from '@/common/records/automation';
import { anyRecord, text } from '@/common/records/schema';
import { insertAiTask } from '@/stand-ins/cloud/ai-tasks';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { type ChatConfig, chatMessageTexts, greetingOf, isGenuine } from '@/stand-ins/cloud/chat-messages';
import type { Cloud } from '@/stand-ins/cloud/cloud';
import { startCloudAgent } from '@/stand-ins/cloud/cloud-agent';
import { askModel, DEFAULT_MODEL, hasModel } from '@/stand-ins/cloud/cloud-model';
import { collection } from '@/stand-ins/cloud/collection';
import { badRequest, notFound, unauthorized } from '@/stand-ins/cloud/failure';
import { fieldsOf, readNew, required } from '@/stand-ins/cloud/fields';
import { sendLetter } from '@/stand-ins/cloud/letters';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoute, CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import { mask } from '@/stand-ins/cloud/variables';

/** Automations that take messages from chat apps, and the people who write to sales. */

const AUTOMATION = fieldsOf(AiAutomation, {
  name: { required: true },
  category: { initial: 'computer' },
  status: { oneOf: ['active', 'paused'], initial: 'active' },
  instructions_text: { max: 5000 },
});

const TRIGGER = fieldsOf(ChatWebhookTrigger, {
  ai_automation_id: { required: true },
  name: { required: true },
  trigger_type: { initial: 'chat_webhook' },
  chat_webhook_config: { initial: {} },
  app_event_config: 'ours',
  webhook_url: 'ours',
});

/** Credentials read as masked; the names of what they belong to stay. */
function masked(config: ChatConfig): ChatConfig {
  const hide = (values: Record<string, string>) =>
    Object.fromEntries(Object.entries(values).map(([key, value]) => [key, value && mask(String(value))]));
  const { app_type, app_config, ...secrets } = config;
  return {
    ...(app_type && { app_type }),
    ...hide(secrets),
    ...(app_config && { app_config: hide(app_config) }),
  };
}

/** What was sent, with the stored credential wherever only its masked form came back. */
function unmasked(sent: ChatConfig, stored: ChatConfig): ChatConfig {
  const keep = (values: Record<string, unknown>, known: Record<string, unknown>): Record<string, unknown> =>
    Object.fromEntries(
      Object.entries(values).map(([key, value]) => {
        const old = known[key];
        return [key, old && value === mask(String(old)) ? old : value];
      }),
    );
  const app_config = sent.app_config && keep(sent.app_config, stored.app_config ?? {});
  return { ...keep({ ...sent }, { ...stored }), ...(app_config && { app_config }) } as ChatConfig;
}

const configOf = (trigger: Row) => (trigger.chat_webhook_config ?? {}) as ChatConfig;

const triggerView = (call: CloudCall, trigger: Row) => ({
  ...trigger,
  chat_webhook_config: masked(configOf(trigger)),
  webhook_url: `${call.cloud.url}/webhooks/chat/${trigger.id}`,
});

function addTrigger(call: CloudCall) {
  const fields = readNew(TRIGGER, call.body);
  const { id } = call.need('ai_automation', fields.ai_automation_id);
  return created(
    triggerView(
      call,
      call.store.insert('chat_trigger', id, { ...fields, app_event_config: null, user_id: call.user.id }),
    ),
  );
}

const trigger = (call: CloudCall): Row => call.need('chat_trigger', call.param('trigger'));

function changeTrigger(call: CloudCall) {
  const old = trigger(call);
  const { chat_webhook_config } = readNew({ chat_webhook_config: anyRecord() }, call.body);
  if (!chat_webhook_config) throw badRequest('Send the settings of the chat app.');
  const config = unmasked(chat_webhook_config, configOf(old));
  return triggerView(call, call.store.change('chat_trigger', old.id, { chat_webhook_config: config }));
}

function removeTrigger(call: CloudCall) {
  const { id } = trigger(call);
  call.store.remove(id);
  return { deleted: true, id };
}

interface Verdict {
  fits: boolean;
  reasoning: string;
  confidence: number;
}

/** Whether the message is one that the automation is for. */
async function judge(cloud: Cloud, automation: Row, message: string): Promise<Verdict> {
  const instructions = automation.instructions_text;
  if (!instructions || !hasModel(cloud))
    return { fits: true, reasoning: 'Every message is taken.', confidence: 1 };
  const question = `An automation has these instructions:\n${instructions}\n\nA message came in:\n${message}\n
Should the automation handle it? Answer with JSON alone: {"fits": boolean, "reasoning": text, "confidence": 0 to 1}`;
  const answer = await askModel(cloud, DEFAULT_MODEL, [{ role: 'user', content: question }]);
  const json = /\{.*\}/s.exec(answer.message.content ?? '')?.[0];
  if (!json) throw new Error('The model gave no verdict on this message.');
  return JSON.parse(json) as Verdict;
}

async function handle(cloud: Cloud, found: Row, automation: Row, message: string): Promise<void> {
  const { store } = cloud;
  const note = (fields: object) =>
    store.insert('chat_event', found.id, { status: 'matched', error_message: null, ...fields });
  if (automation.status !== 'active') {
    note({ status: 'skipped', evaluation_result: { reasoning: 'The automation is paused.', confidence: 1 } });
    return;
  }
  try {
    const { fits, reasoning, confidence } = await judge(cloud, automation, message);
    const event = note({
      status: fits ? 'matched' : 'skipped',
      evaluation_result: { reasoning, confidence },
    });
    if (!fits) return;
    const place = { project_id: String(automation.project_id), user_id: String(found.user_id) };
    const task = [automation.instructions_text, message].filter(Boolean).join('\n\n');
    const metadata = { trigger_event_id: event.id };
    const category = String(automation.category);
    startCloudAgent(
      cloud,
      insertAiTask(cloud, place, {
        task,
        name: message.slice(0, 80),
        category,
        trigger_id: found.id,
        metadata,
      }),
    );
  } catch (error) {
    note({ status: 'failed', error_message: (error as Error).message });
  }
}

/** A chat app delivers a message. It gets its answer at once, whatever becomes of the message. */
function receive(call: CloudCall) {
  const found = call.store.get('chat_trigger', call.param('trigger'));
  const automation = found && call.store.get('ai_automation', String(found.ai_automation_id));
  if (!automation) throw notFound('webhook');
  if (!isGenuine(configOf(found), call.headers, call.bytes))
    throw unauthorized('This message is not signed with the secret of its chat app.');
  const body = JSON.parse(call.bytes.toString() || '{}');
  const greeting = greetingOf(body);
  if (greeting) return greeting;
  for (const message of chatMessageTexts(body))
    call.store.inBackground(handle(call.cloud, found, automation, message));
  return { ok: true };
}

function writeToSales(call: CloudCall) {
  const letter = { email: required(text()), message: required(text()) };
  const { email, message } = readNew(letter, call.body);
  sendLetter(call.cloud, 'sales', `Message from ${email}`, message);
  return { ok: true };
}

const AUTOMATIONS = '/v1/ai-automations';
const WEBHOOK: CloudRoute = { open: true, takes: 'bytes', answer: receive };

export const cloudAutomationRoutes: CloudRoutes = {
  ...collection({
    kind: 'ai_automation',
    path: AUTOMATIONS,
    fields: AUTOMATION,
    verbs: ['list', 'create', 'change', 'remove'],
  }),
  [`GET ${AUTOMATIONS}/:automation/triggers`]: (call) =>
    call.store
      .list('chat_trigger', { under: call.need('ai_automation', call.param('automation')).id })
      .map((row) => triggerView(call, row)),
  [`POST ${AUTOMATIONS}/triggers`]: addTrigger,
  [`PATCH ${AUTOMATIONS}/triggers/:trigger`]: changeTrigger,
  [`DELETE ${AUTOMATIONS}/triggers/:trigger`]: removeTrigger,
  [`GET ${AUTOMATIONS}/triggers/:trigger/tasks`]: (call) => {
    const { id } = trigger(call);
    const tasks = call.store.list('ai_task', { where: { trigger_id: id }, order: 'newest' });
    return tasks.filter((task) => call.maySee(task.id));
  },
  [`GET ${AUTOMATIONS}/triggers/:trigger/events`]: (call) =>
    call.store.list('chat_event', { under: trigger(call).id, order: 'newest' }),
  'POST /webhooks/chat/:trigger': WEBHOOK,
  'POST /contact/sales': writeToSales,
};
