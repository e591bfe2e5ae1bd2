/*
 * Checks what notifications and the voice assistant pass on to the desktop, the HUD and the page
 * channels. Both are built with the same showOnHud mock, while the desktop services and the
 * broadcast channel are mocked too, so no real box or notice appears. The tests read the recorded
 * calls, which are cleared before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { setPageChannels } from '@/system/page-channels';
import { notifications as notificationsWith } from './notifications';
import { voiceAgent as voiceAgentWith } from './voice-agent';

/**
 * vi.mock is moved above the imports, so the object that its factory returns must be hoisted as
 * well, or it would not be initialised yet.
 */
const desktop = vi.hoisted(() => ({ showBox: vi.fn(), showNotice: vi.fn() }));
vi.mock('./platform/desktop-services', () => desktop);
const broadcast = vi.fn();
const showOnHud = vi.fn();
const notifications = notificationsWith(showOnHud);
const voiceAgent = voiceAgentWith(showOnHud);

beforeEach(() => {
  // Clears the recorded calls, which the exact lists and the count of four below depend on, but
  // keeps return values and implementations. Each test therefore sets the ones it needs.
  vi.clearAllMocks();
  setPageChannels({ handle: () => () => {}, broadcast, sendTo: () => {} });
  // Vitest runs the returned function after each test, so the channels don't outlive it.
  return () => setPageChannels(undefined);
});

test('says its words on the HUD also where the system has no notices', async () => {
  desktop.showNotice.mockReturnValue(false);
  // "whenever" is no known urgency and must reach the desktop as "normal"; the missing body
  // becomes an empty text.
  const answer = await notifications.showNotification({ title: 'Build done', urgency: 'whenever' });
  expect(answer).toEqual({ success: false, error: 'Notifications not supported on this system' });
  expect(desktop.showNotice).toHaveBeenCalledWith({ title: 'Build done', body: '', urgency: 'normal' });
  desktop.showNotice.mockReturnValue(true);
  expect(await notifications.showNotification({ title: 'Build done', body: '3 files' })).toMatchObject({
    success: true,
  });
  // The first notice was refused by the desktop, yet its title is on the HUD. Without a body there
  // is no colon after it.
  expect(showOnHud.mock.calls.map(([{ text }]) => text)).toEqual(['Build done', 'Build done: 3 files']);
});

test.each([
  [undefined, 0, { clickedButton: 0, buttonLabel: 'OK' }],
  [['Delete', 'Keep'], -1, { clickedButton: -1, buttonLabel: 'unknown' }],
  [['Yes', 'No'], 1, { clickedButton: 1, buttonLabel: 'No' }],
])('closing a box with the buttons %j chooses none by accident', async (buttons, closed, answer) => {
  // Answers with the cancelId it was given, as if the user had closed the box. For "Delete" and
  // "Keep" that is -1, which belongs to no button, hence the label "unknown".
  desktop.showBox.mockImplementation(async ({ cancelId }) => cancelId);
  expect(await notifications.showAlert({ message: 'Sure?', buttons })).toEqual(answer);
  expect(desktop.showBox.mock.lastCall?.[0]).toMatchObject({ cancelId: closed, defaultId: 0 });
});

test('hands the voice assistant what to say, ask and know, and shows only the first two', async () => {
  // Without its text each operation must report failure and broadcast nothing.
  for (const operation of ['speakToUser', 'askUser', 'updateContext'] as const) {
    expect(await voiceAgent[operation]({})).toMatchObject({ success: false });
  }
  expect(broadcast).not.toHaveBeenCalled();
  await voiceAgent.speakToUser({ message: 'Hi' });
  await voiceAgent.askUser({ question: 'Which?' });
  await voiceAgent.updateContext({ context: 'It rains.' });
  expect(broadcast.mock.calls).toEqual([
    ['voice-agent:speak', { message: 'Hi' }],
    ['voice-agent:ask', { question: 'Which?', context: '' }],
    ['voice-agent:context', { context: 'It rains.' }],
  ]);
  // The exact list also proves that the context and the three refused calls put nothing on the
  // HUD.
  expect(showOnHud.mock.calls).toEqual(
    ['Hi', 'Which?'].map((text) => [{ type: 'message', text, source: 'agent' }]),
  );
});

test('shows records on the HUD whatever form their fields came in', async () => {
  const shown = async (params: object) => {
    await voiceAgent.showOnHud({ ...params });
    return showOnHud.mock.lastCall?.[0];
  };
  // The step arrives as the text "3" and must come out as a number, with defaults in place of the
  // fields left out.
  expect(await shown({ content_type: 'task_progress', current_step: '3' })).toEqual({
    type: 'task_progress',
    taskName: 'Task',
    currentStep: 3,
    totalSteps: 0,
    stepDescription: '',
    status: 'in_progress',
  });
  expect(await shown({ content_type: 'step_result', status: 'error' })).toMatchObject({
    status: 'completed',
  });
  expect(await shown({ type: 'message', message: 'Hi' })).toEqual({
    type: 'message',
    text: 'Hi',
    source: 'system',
  });
  expect(await shown({ type: 'clear' })).toEqual({ type: 'clear' });
  expect(await voiceAgent.showOnHud({ type: 'banner' })).toEqual({
    success: false,
    error: 'Unknown content_type: banner',
  });
  // Five records were sent, but the unknown "banner" is refused before it reaches the HUD.
  expect(showOnHud).toHaveBeenCalledTimes(4);
});
