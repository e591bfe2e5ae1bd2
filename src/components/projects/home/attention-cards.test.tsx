// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { ConsoleAsk, ConsolePayload } from '@/common/daemon/console';
import { AttentionCards } from './attention-cards';

// Renders the cards for two questions of two runs and compares their whole text and their links.
// The first question has a title cut from its message, the second belongs to a session with a task
// title.
test('each question is said once, with the work it is about, and its answer is given to the agent that asks', () => {
  const long = 'Which of the three caterers shall I book for the gala, now that the cheapest has no room?';
  const ask = (runKey: string, title: string, message = title): ConsoleAsk => ({
    id: `local-ask:${runKey}`,
    runKey,
    type: 'input',
    title,
    message,
    createdAt: '2027-01-02T10:00:00Z',
  });
  // The title of the first is the opening 60 characters of its message and an ellipsis; the card
  // must show the full message only.
  const asks = [ask('a', `${long.slice(0, 60)}…`, long), ask('b', 'On which day?')];
  // The run key ties this session to the second question, whose card therefore names the guests.
  const unattached = [{ runKey: 'b', startedAt: 0, taskTitle: 'Invite the guests' }];
  const feed: Partial<ConsolePayload> = { asks, attention: [], apps: [], unattached };
  render(<AttentionCards projectId="p" feed={feed as ConsolePayload} />);
  const cards = screen.getAllByRole('listitem').map(({ textContent }) => textContent);
  expect(cards).toEqual([`Question${long}Answer`, 'QuestionInvite the guestsOn which day?Answer']);
  const links = screen.getAllByRole('link').map((link) => link.getAttribute('href'));
  // Neither question has an href or a task, so both links lead to the console with their run key.
  expect(links).toEqual(['/projects/p/console?run=a', '/projects/p/console?run=b']);
});
