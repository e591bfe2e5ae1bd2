import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import type { VoiceConversation } from '@/common/records/voice-conversation';
import { sender } from '@/stand-ins/cloud/test-account';
import { fakeAgents, run, say } from '@/test/fake-agents';
import { type DrivenApp, launchApp } from '@/test/launch-app';
import { desktopMissing, startVirtualDesktop } from '@/test/virtual-desktop';
import { startVoiceService } from '@/test/voice-service';

/**
 * Service and agents are shared by all tests here. nextTalk() gives one connection at a time, so
 * each test has to take those it causes, or the next would get a wrong one.
 */
const service = await startVoiceService();
const agents = fakeAgents();
afterAll(() => {
  service.close();
  agents.remove();
});

test('a talk comes back when the line drops, goes on muted, and is over when it or its page ends', async () => {
  const app = await launchApp({ env: service.env });
  const { project, computer } = await app.signUp();
  const { page } = app;
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await press('Talk');
  await press('Start voice conversation');
  const first = await service.nextTalk();
  first.user('Hello');
  await page.getByText('Hello', { exact: true }).waitFor();
  first.drop();
  const dropped = page.getByText('The line dropped. Connecting again…');
  await dropped.waitFor();
  // The app connects again by itself, and the service sees that as a new talk.
  const second = await service.nextTalk();
  await dropped.waitFor({ state: 'detached' });
  second.user('Are you there?');

  await press('Mute the microphone');
  await page.getByRole('status').getByText('Muted').waitFor();
  await app.screenshot('voice-muted');
  await press('Click to end voice session');
  const kept = (): Promise<VoiceConversation[]> =>
    computer(`GET /v1/voice-conversations?project_id=${project}`);
  const talks = async () => (await kept()).map(({ status }) => status);
  // The newest conversation comes first, so index 0 is the talk that was begun last.
  const lastWords = async () => (await kept())[0]?.messages.map(({ content }) => content);
  // The lost line split one talk into two stored conversations. Both must be closed, the dropped
  // one as well.
  await expect.poll(talks).toEqual(['ended', 'ended']);

  await press('Show over other windows');
  const hud = await app.window('/voice-hud');
  await hud.getByText('Voice is off').waitFor();
  await press('Start voice conversation');
  // The window over other applications was opened before this talk began, so it has to pick up a
  // talk that starts later.
  (await service.nextTalk()).user('One more thing');
  await expect.poll(lastWords).toEqual(['One more thing']);
  await hud.getByText('One more thing').waitFor();
  expect(await talks()).toEqual(['active', 'ended', 'ended']);
  await page.reload();
  // The reload takes away the page that held the talk. Nobody pressed the end button, and still
  // the third conversation is closed.
  await expect.poll(talks).toEqual(['ended', 'ended', 'ended']);
  await hud.getByText('Voice is off').waitFor();
  await press('Talk');
  await press('Earlier conversations');
  await page.getByRole('button', { name: 'Are you there?' }).waitFor();
  await app.screenshot('voice-earlier');

  // What agents told somebody is nothing for whoever sits here next.
  await page.evaluate(() =>
    window.desktopApi?.voiceHudContent({ type: 'message', text: 'Found it', source: 'agent' }),
  );
  await hud.getByText('Found it').waitFor();
  await press('Account');
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  await hud.getByText('Found it').waitFor({ state: 'detached' });
});

test('a talk that was cut off by a crash is over at the next start', async () => {
  const app = await launchApp({ env: service.env });
  const { project, bridgeToken } = await app.signUp();
  // Takes the app as a parameter because the crash calls for a second one. The account is the
  // same, so the token from the sign-up goes on working with the cloud of either.
  const talk = async ({ cloud }: DrivenApp): Promise<VoiceConversation | undefined> =>
    (await sender(cloud.url, bridgeToken)(`GET /v1/voice-conversations?project_id=${project}`))[0];
  for (const name of ['Skip for now', 'Talk', 'Start voice conversation'])
    await app.page.getByRole('button', { name, exact: true }).click();
  (await service.nextTalk()).user('Hello');
  // Waits until the words are stored. Only then is it certain that there is an open conversation
  // for the crash to cut off.
  await expect.poll(async () => (await talk(app))?.messages.length).toBe(1);
  expect(await talk(app)).toMatchObject({ status: 'active' });
  await app.crash();
  const again = await launchApp({ env: service.env, home: app.home });
  // The crash left no time to close anything, so the status can change only through the new start.
  await expect.poll(() => talk(again)).toMatchObject({ status: 'ended' });
  await again.quit();
});

// desktopMissing is a text that gives the reason. It skips the test and stands in its title, and
// it is undefined where a virtual desktop can run.
test.skipIf(desktopMissing)(
  `people talk to Brimlet, which works by the rules of all agents ${desktopMissing ?? ''}`,
  async () => {
    const desktop = await startVirtualDesktop(1700, 900);
    // Registered at once, so the desktop is stopped even if a later step fails.
    onTestFinished(desktop.stop);
    agents.turn('claude', [say('It is in Downloads.')], { when: 'Find the last invoice' });
    agents.turn('claude', [run('brimlet ask "Which printer?" --type input'), say('Printed.')], {
      when: 'Print it',
    });
    const app = await launchApp({
      env: { ...service.env, ...desktop.env, DESKTOP_HEADLESS: '0' },
      path: [agents.bin],
    });
    const { project, computer } = await app.signUp();
    const { page } = app;
    await page.getByRole('button', { name: 'Skip for now' }).click();
    await page.getByRole('button', { name: 'Talk' }).click();
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
    const log = page.getByRole('log', { name: 'Conversation' });

    await press('Start voice conversation');
    const first = await service.nextTalk();
    // Sound from the microphone has to reach the service before anything is said.
    await expect.poll(first.heard).toBeGreaterThan(2);
    first.agent('[cheerful] Hello! What can I do?');
    // The match is exact, so the "[cheerful]" in front, which is meant for the voice, must not be
    // shown.
    await log.getByText('Hello! What can I do?', { exact: true }).waitFor();

    first.drop();
    await log.getByText('The line dropped. Connecting again…').waitFor();
    const talk = await service.nextTalk();
    await press('Show over other windows');
    const hud = await app.window('/voice-hud');
    await hud.getByText('Listening').waitFor();
    talk.user('Find my last invoice');
    await log.getByText('Find my last invoice').waitFor();

    // The talk goes on over another application, which covers the window.
    await page.evaluate(() => Object.defineProperty(document, 'visibilityState', { value: 'hidden' }));
    expect(await talk.tool('create_task', { task_description: 'Find the last invoice' })).toContain(
      'Primary task created successfully',
    );
    const [task] = await computer(`GET /v1/ai-agent-tasks/project/${project}`);
    await log.getByRole('region', { name: 'Find the last invoice' }).getByText('Done').waitFor();
    // `told` grows as the app passes news to the voice, so its joined text is polled until the
    // sentence is in it.
    await expect.poll(() => talk.told.join()).toContain('Task "Find the last invoice" is complete.');
    await hud.getByText('Task completed').waitFor();

    const ask = { task_id: task.id, type: 'choice', title: 'Which one?', message: 'There are two.' };
    // The id is the label in small letters: "June" becomes "june", which is what the stored answer
    // must hold below.
    const options = ['May', 'June'].map((label) => ({ id: label.toLowerCase(), label }));
    const { id } = await computer('POST /v1/ai-requests', { ...ask, options });
    expect(await talk.tool('get_pending_requests')).toContain('Option 1: May. Option 2: June');
    // The answer is a spoken sentence and no option's id. The app has to find "June" in it and
    // store ['june'].
    await talk.tool('respond_to_ai_request', { response_text: 'the one of June, please' });
    expect((await computer(`GET /v1/ai-requests/${id}`)).response).toEqual({ selected: ['june'] });

    // An agent on this computer asks while the talk goes on.
    await talk.tool('create_task', { task_description: 'Print it' });
    // The question comes from a command the agent runs, not from the cloud as above, and must
    // reach the voice in the same way.
    await expect.poll(() => talk.told.join()).toContain('Which printer?');
    await talk.tool('respond_to_ai_request', { response_text: 'The one in the hall' });

    expect(await talk.tool('list_windows')).toMatch(/^\d\. Brimlet$/m);
    // Not awaited yet: the tool waits for the dialog, which the next line answers. Awaiting it
    // here would wait forever. The file tools below are called in the same way.
    const focus = talk.tool('focus_window', { title: 'Brimlet' });
    await app.desktop.answerDialog({ button: 'Allow Once' });
    expect(await focus).toBe('Focused window matching "Brimlet".');

    const folder = join(app.home, 'Documents');
    mkdirSync(folder);
    const file = join(folder, 'note.txt');
    writeFileSync(file, 'Pay on Friday');
    // A path outside the allowed folders is refused without a dialog, so there is nothing to
    // answer here.
    expect(await talk.tool('read_file', { path: '/etc/hosts' })).toMatch(/^Error reading file: Path not in/);
    const denied = talk.tool('read_file', { path: file });
    await app.desktop.answerDialog({ button: 'Deny' });
    expect(await denied).toBe('Error reading file: The user did not allow this.');
    const allowed = talk.tool('read_file', { path: file });
    await app.desktop.answerDialog({ button: 'Allow Once' });
    expect(await allowed).toBe('Pay on Friday');
    // "Allow Once" held for one call only, so the same folder brings up a question again.
    const listed = talk.tool('list_directory', { path: '~/Documents' });
    await app.desktop.answerDialog({ button: 'Allow Once' });
    // "Pay on Friday" is 13 characters of one byte each, hence 13 bytes.
    expect(await listed).toBe('📄 note.txt (13 bytes)');
    for (const theme of ['light', 'dark']) {
      for (const shown of [page, hud]) {
        await shown.evaluate((value) => {
          document.documentElement.dataset.theme = value;
        }, theme);
      }
      await app.screenshot(`voice-${theme}`);
      await app.screenshot(`voice-hud-${theme}`, hud);
    }

    await press('Click to end voice session');
    await press('Earlier conversations');
    // Both tasks, the invoice and the print, were made in the talk after the lost line, so that
    // conversation counts two. It is named after the first thing the user said in it.
    await page.getByRole('button', { name: /Find my last invoice.*2 tasks/ }).click();
    await log.getByRole('region', { name: 'Find the last invoice' }).waitFor();
    await app.screenshot('voice-history');
    await app.quit();
  },
);
