// @vitest-environment jsdom
import { cleanup, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopApi, QuarnApi } from '@/common/channels/window-api';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { isLocalBoardMode, setLocalBoardMode } from '@/src/quarn-client/local-board';
import { WorkItemBoard } from './work-item-board';

// This takes down what was rendered, so that `screen` doesn't find the board of the test before.
// It leaves `window.quarnApi` as it was set; the tests that need it put their own there.
afterEach(cleanup);

test('a board that is tried out takes cards as the real one does, and leaves nothing behind', async () => {
  // This has to come before the render: the board reads the mode once, for the first value of its
  // state, and wouldn't notice a later change made from outside.
  setLocalBoardMode('p', true);
  render(<WorkItemBoard projectId="p" />);
  const backlog = await screen.findByRole('region', { name: 'Backlog' });
  await userEvent.click(within(backlog).getByRole('button', { name: 'Add item' }));
  await userEvent.type(screen.getByRole('textbox', { name: 'Title' }), 'Paint the door');
  // The first try has a title but no description, so the dialog stays open with its hint and
  // offers the focus to the description field. The typing below goes to whatever has the focus,
  // and thereby proves that it moved.
  await userEvent.click(screen.getByRole('button', { name: 'Create' }));
  await screen.findByText('Add a description so both people and agents know what done means.');
  // The keyboard is where the description goes.
  await userEvent.keyboard('It is blue.');
  // The empty word and the second "a" are dropped, which leaves a, b, c, d, e. The card draws
  // three of them as chips and counts the other two as "+2", with "d, e" as the title.
  await userEvent.type(screen.getByRole('textbox', { name: 'Labels' }), 'a, b, , a, c, d, e');
  await userEvent.click(screen.getByRole('button', { name: 'Create' }));

  const card = (await within(backlog).findByText('Paint the door')).closest('article')!;
  expect(card.textContent).toContain('LOCAL-5');
  expect(within(card).getByTitle('d, e').textContent).toBe('+2');
  // `getByRole` fails on more than one match, so this also holds the card to a single button, its
  // title.
  await userEvent.click(within(card).getByRole('button'));
  // Nobody would work on it.
  expect(screen.queryByRole('button', { name: 'Hand to an agent' })).toBeNull();
  // The first Delete only swaps the form for a question. The second is looked up inside the
  // dialog, and is the one that sends the request.
  await userEvent.click(screen.getByRole('button', { name: 'Delete' }));
  await userEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Delete' }));
  await expect.poll(() => screen.queryByText('Paint the door')).toBeNull();

  await userEvent.click(screen.getByRole('button', { name: 'Throw them away' }));
  // The length counts whatever is in storage, not just the cards: a flag or a half-written card
  // left behind would fail here too.
  expect([isLocalBoardMode('p'), localStorage.length]).toEqual([false, 0]);
});

test('a card that was left half done comes to the column where it is added in the end', async () => {
  window.quarnApi = {
    fetch: async () => ({ ok: true, status: 200, data: [] }),
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId="s" />);
  const add = async (column: string) =>
    userEvent.click(await screen.findByRole('button', { name: `Add item to ${column}` }));
  const status = () => screen.getByLabelText('Status').textContent;
  await add('Backlog');
  await userEvent.type(screen.getByRole('textbox', { name: 'Title' }), 'Door');
  // The status is changed by keyboard on purpose, so that the kept card holds a choice that
  // differs from both columns used here.
  screen.getByLabelText('Status').focus();
  await userEvent.keyboard('Done');
  expect(status()).toBe('Done');
  // Escape is not the Cancel button, which clears what was written before it closes. What was
  // typed has to outlast this.
  await userEvent.keyboard('{Escape}');
  await add('In review');
  // The title comes back from the first opening, while the status does not: "Done" gives way to
  // the column whose button was pressed last. The label is compared too, to show that "Door"
  // stands in the title field.
  expect([screen.getByDisplayValue('Door').ariaLabel, status()]).toEqual(['Title', 'In review']);
});

test('the real board stays when there is no room for one to try out', async () => {
  window.quarnApi = {
    fetch: async () => ({ ok: true, status: 200, data: [] }),
  } as Partial<QuarnApi> as QuarnApi;
  // The methods of `localStorage` live on the prototype, so that is where the spy has to sit. From
  // here on a write to storage throws, as a browser does when its quota is used up.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  render(<WorkItemBoard projectId="r" />);
  // The button is there only because the list came back empty and the board isn't being tried out.
  // After the refused click, the board has to show the reason and must not show the banner of the
  // try-out.
  await userEvent.click(await screen.findByRole('button', { name: 'Try it with sample cards' }));
  expect(screen.getByText(/^There is no room for sample cards/)).toBeTruthy();
  expect(screen.queryByText(/^You are trying the board out/)).toBeNull();
  // The spy sits on a prototype that the whole file shares. Left in place, it would refuse writes
  // in the tests below as well.
  full.mockRestore();
});

test('an agent gets a card as it was just written, and nothing else of it is written over', async () => {
  const card = {
    id: 'c',
    projectId: 'q',
    title: 'Paint the door',
    description: 'Blue.',
    status: 'backlog',
    labels: [],
    priority: 'low',
    ownerHuman: null,
    delegateAgentType: null,
  };
  const sent: ApiFetchRequest[] = [];
  window.quarnApi = {
    fetch: async (request) => {
      // Plain reads carry no method and are left out, since the board and the dialog send them at
      // times of their own. What remains is the chain that handing over has to keep in order.
      if (request.method || request.path.startsWith('/app-folders')) sent.push(request);
      // Without a conversation there is no turn that could be active, so the button for handing
      // over stays enabled.
      return { ok: true, status: 200, data: request.path.endsWith('/conversation') ? null : [card] };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId="q" />);
  await userEvent.click(await screen.findByRole('button', { name: /Paint the door/ }));
  await userEvent.type(screen.getByRole('textbox', { name: 'Description' }), ' Dark blue.');
  await userEvent.click(screen.getByRole('button', { name: 'Hand to an agent' }));
  // The dialog closes only after the last request was answered, so once it is gone the list of
  // requests is complete.
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  // An array given to `toMatchObject` has to agree in length too: a fourth request would fail
  // this. The order matters, because the agent reads the stored card and needs a folder to work
  // in.
  expect(sent).toMatchObject([
    { method: 'PATCH' },
    { path: '/app-folders/project', query: { projectId: 'q' } },
    { path: expect.stringMatching(/\/c\/dispatch$/) },
  ]);
  // The form always gathers the whole card, but what equals the stored row is filtered out. Title,
  // status and the empty owner are therefore missing here, and can't overwrite what somebody else
  // has set meanwhile.
  expect(sent[0]?.body).toEqual({ description: 'Blue. Dark blue.' });
});

test.each([
  [true, 'An agent is working on it'],
  [false, 'Hand to an agent'],
])('a card can be handed out while no agent works on it: %s', async (active, name) => {
  const card = { id: 'c', title: 'Door', status: 'in-progress', priority: 'normal', labels: [] };
  window.quarnApi = {
    fetch: async ({ path }) => {
      const data = path.endsWith('/work-items') ? [card] : path.endsWith('/turn') ? { active } : [];
      // The ids of conversation and project differ between the two cases, so nothing that was read
      // for one can answer for the other.
      return { ok: true, status: 200, data: path.endsWith('/conversation') ? { id: `t${active}` } : data };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId={`w${active}`} />);
  await userEvent.click(await screen.findByRole('button', { name: /Door/ }));
  // The button has its other name until conversation and turn have been read, hence the waiting.
  // In both cases `disabled` has to equal `active`.
  expect(await screen.findByRole('button', { name })).toHaveProperty('disabled', active);
});

test('labels that somebody else changed while a card was open stay so', async () => {
  // Agents end their texts with a line break.
  const unset = { priority: 'normal', ownerHuman: null, delegateAgentType: null };
  // The form trims the description to "Blue." before it compares. If the stored one weren't
  // trimmed likewise, the line break alone would count as a change and show up in the body below.
  const words = { title: 'Door', description: 'Blue.\n', labels: ['bug', 'web'] };
  const card = { id: 'c', status: 'backlog', ...words, ...unset };
  const bodies: unknown[] = [];
  window.quarnApi = {
    // The board gets the labels "bug, web", but a reading of the single card gives "web, design":
    // somebody took "bug" away and added "design" after the card was opened.
    fetch: async ({ path, body }) => {
      if (body) bodies.push(body);
      return {
        ok: true,
        status: 200,
        data: path.endsWith('/c') ? { ...card, labels: ['web', 'design'] } : [card],
      };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId="l" />);
  await userEvent.click(await screen.findByRole('button', { name: /Door/ }));
  // The field starts as "bug, web", so it now says "bug, web, urgent". Measured against the opened
  // card, the only change is that "urgent" was added.
  await userEvent.type(screen.getByRole('textbox', { name: 'Labels' }), ', urgent');
  await userEvent.click(screen.getByRole('button', { name: 'Save' }));
  // Only that change is applied to the labels as they are now: "bug" doesn't come back and
  // "design" stays.
  await expect.poll(() => bodies).toEqual([{ labels: ['web', 'design', 'urgent'] }]);
});

test('a card that is gone already, as when only the answer got lost, goes when its owner deletes it again', async () => {
  let cards = [{ id: 'c', title: 'Door', status: 'backlog', priority: 'normal', labels: [] }];
  window.quarnApi = {
    fetch: async ({ method }) => {
      if (method !== 'DELETE') return { ok: true, status: 200, data: cards };
      // The list is emptied although the answer is a failure, as if an earlier request had got
      // through. A 404 must then count as deleted.
      cards = [];
      return { ok: false, status: 404, error: { code: 'bad_request', message: 'No work item.' } };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId="g" />);
  await userEvent.click(await screen.findByRole('button', { name: /Door/ }));
  // The two buttons share a name but never stand side by side, since the question takes the place
  // of the form.
  for (const _ of ['card', 'question']) await userEvent.click(screen.getByRole('button', { name: 'Delete' }));
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  // The card leaves the board only by a new reading, so this shows that the list is read again
  // after the 404 too.
  await expect.poll(() => screen.queryByText('Door')).toBeNull();
});

test('a card has its files, and tells what its own agent said', async () => {
  // Also once it was put back.
  const card = { id: 'c', projectId: 'r', title: 'Paint the door', status: 'backlog' };
  const at = (second: number) => `2026-05-04T10:00:0${second}Z`;
  // The content doubles as the id, so the texts within a test have to differ from one another.
  const said = (second: number, role: string, content: string, message_type = 'text') => ({
    id: content,
    created_at: at(second),
    role,
    content,
    message_type,
  });
  // The answers are found by the exact path; a path that isn't listed gets `undefined` as its
  // data. The times tell the story: the conversation starts at second 1, an answer follows at 2, a
  // check fails at 3, and the agent speaks again at 4. The report is expected to show the answer
  // from 2, not the remark from 4, followed by the closing status from 5.
  const answers: Record<string, object> = {
    '/projects/r/work-items': [{ ...card, labels: [], priority: 'low' }],
    '/projects/r/work-items/c/attachments': [
      { id: 'f', fileName: 'door.png', storagePath: '/f/1-door.png', sizeBytes: 9 },
    ],
    '/projects/r/work-items/c/conversation': { id: 't', created_at: at(1) },
    '/conversations/t/messages': [
      said(1, 'user', 'Work item: Paint the door'),
      said(2, 'assistant', 'It is **blue** now: [the door](door.md)'),
      said(4, 'assistant', 'I closed the bracket.'),
      said(5, 'system', 'The code couldn’t be sent.', 'status'),
    ],
    '/conversations/t/steps': {
      data: [{ id: 's', status: 'failed', ref_type: 'verify', created_at: at(3) }],
    },
    '/projects/r/work-items/c/artifacts': [
      { id: 'a', kind: 'pdf', title: 'Sketch.pdf', local_path: '/r/s.pdf', created_at: at(0) },
      { id: 'b', kind: 'pdf', title: 'Colours.pdf', local_path: '/r/c.pdf', created_at: at(2) },
    ],
  };
  window.quarnApi = {
    fetch: async ({ path }) => ({ ok: true, status: 200, data: answers[path] }),
  } as Partial<QuarnApi> as QuarnApi;
  render(<WorkItemBoard projectId="r" />);
  await userEvent.click(await screen.findByRole('button', { name: /Paint the door/ }));
  const report = await screen.findByRole('region', { name: 'What the agent says' });
  // What draws markdown comes after the page.
  await expect
    .poll(() => report.textContent)
    .toMatch(/It is blue now: the door\s*The code couldn’t be sent\./);

  // Agents hand over what they make, and don't say where it lies. The last one's come first.
  const files = await screen.findAllByRole('figure');
  // Sketch.pdf dates from second 0, before the conversation began at second 1, and so goes into
  // the later list. Colours.pdf from second 2 belongs to this conversation and comes first.
  expect(files.map((file) => file.getAttribute('aria-label'))).toEqual(['Colours.pdf', 'Sketch.pdf']);

  await userEvent.click(screen.getByRole('link', { name: 'the door' }));
  await screen.findByRole('dialog', { name: 'Open door.md' });
  await userEvent.keyboard('{Escape}');

  const open = vi.fn(async () => ({ success: true }));
  window.desktopApi = { localArtifactOpenInApp: open } as Partial<DesktopApi> as DesktopApi;
  await userEvent.click(screen.getByRole('button', { name: /door\.png/ }));
  // The file has to be opened by where it is stored, not by the name that is shown, which lacks
  // the leading "1-".
  expect(open).toHaveBeenCalledWith(expect.objectContaining({ location: '/f/1-door.png' }));
});
