/*
 * Follows files that an agent makes from their previews in the conversation to the places where
 * they open: beside the talk, in a dialog or on the desktop. The first test fills a home, a
 * project folder and a conversation, then quits and hands them over in a shared variable. The
 * second starts the app again on that home, so it depends on the first having run to its end. It
 * also removes the home, which the first leaves in place.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { sender } from '@/stand-ins/cloud/test-account';
import { fakeAgents, run, say, write } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { pointAt } from '@/test/point-at';

/**
 * Types the global that exists in the app's page. It can be used inside page.evaluate, not in the
 * test's own process.
 */
declare const quarnApi: QuarnApi;

/**
 * The three bars stand on one line, as y and height add up to 230 in each: 120 + 110, 70 + 160, 40
 * + 190.
 */
const CHART = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="270">
<rect width="480" height="270" fill="#eef2ff"/><rect x="60" y="120" width="80" height="110" fill="#6366f1"/>
<rect x="200" y="70" width="80" height="160" fill="#6366f1"/><rect x="340" y="40" width="80" height="190" fill="#6366f1"/></svg>`;

/** A page of a PDF, as a program would write it by hand. */
const OFFER = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 420 297]/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>endobj
4 0 obj<</Length 52>>stream
BT /F 28 Tf 40 220 Td (Offer for May: 190 EUR) Tj ET
endstream endobj
trailer<</Root 1 0 R>>`;
/** The head of a recording of one second; silence follows. */
const WAV = 'UklGRmQfAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YUAfAAA=';

/** A file opens beside the task's talk; one that can't be shown there says so in a dialog. */
const SHOWN = '[role=dialog], [role=tabpanel]';

/** What the first app leaves behind for the one that starts in its place. */
let left: {
  home: string;
  folder: string;
  talk: string;
  /**
   * Kept without an origin, and resolved against the page of the app that is started next.
   */
  address: string;
  /**
   * Two tokens of one account: the second test uploads a file with the page's and records it in
   * the conversation with the computer's.
   */
  account: { computer: string; page: string };
};

test('what an agent made shows in the conversation and opens from there', async () => {
  const agents = fakeAgents();
  // A record never names a file in a folder that the system empties, which is where test homes lie.
  const home = mkdtempSync(join(userInfo().homedir, 'brimlet-opening-'));
  const app = await launchApp({ path: [agents.bin], home });
  const { page, desktop } = app;
  const { project, computer, login, accessToken } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await page.getByRole('button', { name: 'Open command center' }).waitFor();
  const task = await computer('POST /quarn/project-tasks', { projectId: project, title: 'Sales of May' });

  // Lies in the home itself, not among the files the agent writes, and is reached through an
  // absolute path in the answer. Its preview has to be denied.
  const diary = join(home, 'diary.txt');
  writeFileSync(diary, 'Dear diary');
  // Six files get a preview: four are written, and two are made in a shell and handed over with
  // "brimlet artifact add". The program "start" and the diary are merely linked in the answer. The
  // 8,000 zero bytes after the head of the recording make up its one second. The page's script
  // replaces the whole body, so its first text and "It ran." can't show together.
  agents.turn('claude', [
    write('chart.svg', CHART),
    // Nobody learns that it is looked at, and it runs nothing before somebody opens it.
    write(
      'report.html',
      `<h1>Sales of May</h1><p>More than in April.</p><img src="${app.cloud.url}/told"><script>document.body.innerHTML = 'It ran.'</script>`,
    ),
    write('sales.csv', 'Week,Sales\n18,120\n19,160\n20,190\n'),
    write('offer.pdf', OFFER),
    run(
      `(echo ${WAV} | base64 -d; head -c 8000 /dev/zero) > greeting.wav && brimlet artifact add greeting.wav`,
    ),
    run('echo "print(120 + 160 + 190)" > sum.py && brimlet artifact add sum.py'),
    run('echo echo hi > start && chmod +x start'),
    say(`The chart, the page and the table are there. [Try it](start), or read the [diary](${diary}).`),
  ]);
  // Asks the agent from inside the page: looks up the project's folder, posts a turn to the task's
  // conversation with that folder as working directory, and returns the folder.
  const ask = (prompt: string) =>
    page.evaluate(
      async ({ prompt, project, conversation }) => {
        // The function is carried over to the page as text and sees no variables of the test, so
        // it gets them as an argument.
        const { data } = await quarnApi.fetch({ path: 'app-folders/project', query: { projectId: project } });
        const { path } = data as { path: string };
        const body = { prompt, projectId: project, cwd: path };
        await quarnApi.fetch({ path: `conversations/${conversation}/turn`, method: 'POST', body });
        return path;
      },
      { prompt, project, conversation: task.conversation_id as string },
    );
  const folder = await ask('Show me the sales of May');
  await page.goto(new URL(`/projects/${project}/tasks?task=${task.id}`, page.url()).href);
  // What the desktop should have been asked to open, in order. The list is compared again at the
  // end, when a cancelled program must not have been added.
  const opened = [
    { how: 'path', target: join(folder, 'report.html') },
    { how: 'folder', target: join(folder, 'sales.csv') },
  ];
  const log = page.getByRole('log');
  const chart = log.getByRole('img', { name: 'chart.svg' });
  await chart.waitFor();
  await app.screenshot('opening');

  /** Presses something in the conversation, and a choice of the dialog that asks where to open it. */
  const choose = async (thing: Locator, choice: string) => {
    await thing.click();
    await page.getByRole('dialog').getByRole('button', { name: choice }).click();
  };
  // Four of the six files show at first, and the other two lie behind this button.
  await log.getByRole('button', { name: '2 more files' }).click();
  const file = (name: string) => log.getByRole('figure', { name }).getByRole('button').last();
  await choose(file('report.html'), 'Open in desktop app');
  await choose(file('sales.csv'), 'Show in folder');
  // A click returns before the desktop has noted anything, so the list is polled.
  await expect.poll(() => desktop.opened()).toEqual(opened);

  await previewsShow(log);
  await app.screenshot('opening-previews');
  // Checked after the previews have shown, since an empty list would prove nothing before the page
  // had been drawn.
  expect(app.cloud.requests.list({ path: 'told' })).toEqual([]);

  const shown = page.locator(SHOWN);
  await choose(file('sales.csv'), 'Preview in Brimlet');
  await shown.getByRole('cell', { name: '160' }).waitFor();
  await page.keyboard.press('Escape');
  await log.getByRole('button', { name: 'Open sum.py' }).focus();
  await page.keyboard.press('Enter');
  await shown.getByText('print(120 + 160 + 190)').waitFor();
  await page.keyboard.press('Escape');
  await log.getByRole('button', { name: 'Open report.html' }).click();
  const ran = page.getByRole('tabpanel').frameLocator('iframe').getByText('It ran.');
  await ran.waitFor();
  // Its path is too long for the line, which shows the end.
  const line = page.getByRole('tabpanel').getByTitle(join(folder, 'report.html'));
  // The box of the inner element isn't clipped. If the line starts at 300 and the path is 120
  // wider, the path starts at 180, so its beginning is what is cut off.
  const [shownPath, wholePath] = await Promise.all([line.boundingBox(), line.locator('bdi').boundingBox()]);
  expect(wholePath!.x).toBeLessThan(shownPath!.x);
  await pointAt(page, ran);
  await app.screenshot('opening-page');
  // Whoever has it changed sees that beside the answer.
  const change = run('echo "<h1>Sales of June</h1>" > report.html');
  agents.turn('claude', [change, say('It is about June now.')], { when: 'June' });
  await ask('Make it about June');
  // The panel was not opened again, so the page in it has to follow the changed file by itself.
  await page.getByRole('tabpanel').frameLocator('iframe').getByText('Sales of June').waitFor();

  await choose(log.getByRole('link', { name: 'diary' }), 'Preview in Brimlet');
  await shown.getByText('Brimlet may not read this file.').waitFor();
  await app.screenshot('opening-denied');
  await page.keyboard.press('Escape');

  // Only the owner starts a program, in a box that no page can press.
  await choose(log.getByRole('link', { name: 'Try it' }), 'Open in desktop app');
  await desktop.answerDialog({ button: 'Cancel' });
  await page.getByText('start was not started.').waitFor();
  await app.screenshot('opening-program');
  // The message above came after the box was answered, so a started program would be in the list
  // by now.
  expect(await desktop.opened()).toEqual(opened);
  await app.quit();
  agents.remove();
  // Set as the last step: if something fails before it, the next test finds nothing to take apart
  // and fails too.
  left = {
    home,
    folder,
    talk: task.conversation_id as string,
    address: `/projects/${project}/tasks?task=${task.id}`,
    account: { computer: login.token as string, page: accessToken },
  };
});

test('all of it shows again after a restart, and what only the cloud has shows too', async () => {
  const { home, folder, talk, address, account } = left;
  // Starts on the same home but without the fake agents, so the conversation has to come from what
  // was kept.
  const again = await launchApp({ home });
  const kept = again.page.getByRole('log');
  // Made on another computer, so that only the cloud has it.
  const stored = await sender(again.cloud.url, account.page)('POST /storage/upload-file', {
    file: Buffer.from('Week,Sales\n23,205\n').toString('base64'),
    file_name: 'june.csv',
  });
  await sender(again.cloud.url, account.computer)(`POST /quarn/conversations/${talk}/artifacts`, {
    kind: 'sheet',
    location: 'cloud',
    title: 'june.csv',
    url: stored.url,
  });
  // Deleted before the conversation is opened, so its figure has to say that the file is gone
  // instead of drawing it.
  rmSync(join(folder, 'offer.pdf'));
  await again.page.goto(new URL(address, again.page.url()).href);
  await kept.getByRole('button', { name: '2 more files' }).click();
  await kept.getByRole('figure', { name: 'offer.pdf' }).getByText('It may have been moved').waitFor();
  await kept.getByRole('figure', { name: 'june.csv' }).getByText('205').waitFor();
  await again.screenshot('opening-again');
  await kept.getByRole('button', { name: 'Open june.csv' }).click();
  await again.page.locator(SHOWN).getByRole('cell', { name: '205' }).waitFor();
  await again.quit();
  // The home lies in the user's own folder, which nobody empties, so it is removed here once the
  // app has quit.
  rmSync(home, { recursive: true, force: true });
});

/** Each file shows what is in it. */
async function previewsShow(log: Locator) {
  const preview = (name: string) => log.getByRole('figure', { name });
  // This text also shows that the script has not run, as it would have replaced it.
  await preview('report.html').frameLocator('iframe').getByText('More than in April.').waitFor();
  await preview('sales.csv').getByText('190').waitFor();
  // A canvas stands for a drawn page; the words of the offer are not looked for.
  await preview('offer.pdf').locator('canvas').waitFor();
  await preview('greeting.wav').getByText('0:00 / 0:01').waitFor();
  await preview('sum.py').getByText('print').waitFor();
}
