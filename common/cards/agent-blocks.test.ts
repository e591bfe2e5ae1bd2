/*
 * Checks how blocks are read from a text and what the text looks like once they are gone. Two
 * helpers build fences from plain objects, so a case is mostly the JSON an agent might write
 * beside the fields expected from it. Most expectations use toMatchObject and leave fields they
 * don't name unchecked.
 */
import { describe, expect, it } from 'vitest';
import {
  askWords,
  dropAnsweredWaits,
  parseAgentAsks,
  parseAgentCards,
  stripAgentAsks,
  stripAgentCards,
} from './agent-blocks.pure';

const card = (json: object, tag = 'brimlet-card') => `\`\`\`${tag}\n${JSON.stringify(json)}\n\`\`\``;
const ask = (json: object) => card(json, 'brimlet-ask');

describe('cards', () => {
  it('reads fences, whatever their suffix, and leaves the words around them', () => {
    const text = `Done.\n\n${card({ kind: 'result', title: 'Shop', verdict: 'Done', changes: ['a', 3, ' '] }, 'brimlet-file')}\n\n\nBye.`;
    // The fence says file but the JSON's kind counts. "Done" is lowered to a known verdict, and
    // the number and the blank text fall out of the changes.
    expect(parseAgentCards(text)).toMatchObject([
      { kind: 'result', title: 'Shop', verdict: 'done', changes: ['a'] },
    ]);
    // Cutting the block leaves five line breaks in a row, which are reduced to two.
    expect(stripAgentCards(text)).toBe('Done.\n\nBye.');
  });

  it('reads bare lines only in a text without fences', () => {
    const line = '{"kind":"file","title":"Report","path":"out/report.CSV"}';
    expect(parseAgentCards(`Here:\n${line}\n`)).toMatchObject([{ format: 'spreadsheet' }]);
    // The card's line break stays, hence the empty line; JSON of no known kind is left in place.
    expect(stripAgentCards(`Here:\n${line}\n{"other": 1}`)).toBe('Here:\n\n{"other": 1}');
    const both = `${card({ kind: 'summary', title: 'S' })}\n${line}`;
    expect(parseAgentCards(both)).toHaveLength(1);
    // With a fence in the text, the bare line is neither read as a card nor removed.
    expect(stripAgentCards(both)).toBe(line);
  });

  it.each([
    [
      'a stats card whose figures are no texts',
      { kind: 'stats', title: 'S', facts: [{ label: 'n', value: 3 }] },
    ],
    ['a result without a verdict', { kind: 'result', title: 'R', verdict: 'great' }],
    ['an unknown kind', { kind: 'constructor', title: 'C' }],
    ['a card without a title', { kind: 'summary' }],
  ])('drops %s but hides its block', (_, json) => {
    // The kind "constructor" guards the lookup: on a plain object it would find an inherited
    // member.
    expect(parseAgentCards(card(json))).toEqual([]);
    expect(stripAgentCards(card(json))).toBe('');
  });

  it('gives the same block the same id, and leaves an unclosed fence alone', () => {
    const block = card({ kind: 'summary', title: 'S' });
    // The third block differs by one space within the title, which is enough, as the id is made
    // from the raw text.
    const [a, b, c] = parseAgentCards(`${block}\n${block}\n${block.replace('"S"', '"S "')}`);
    expect(a?.id).toBe(b?.id);
    expect(c?.id).not.toBe(a?.id);
    expect(stripAgentCards('```brimlet-card\n{"kind":')).toBe('```brimlet-card\n{"kind":');
  });

  it('drops waiting results once nobody waits', () => {
    const cards = parseAgentCards(card({ kind: 'result', title: 'R', verdict: 'waiting' }));
    // An empty list of states means that nothing is known, so the card stays.
    expect(dropAnsweredWaits(cards, [])).toHaveLength(1);
    expect(dropAnsweredWaits(cards, [{ approvalState: 'awaiting' }])).toHaveLength(1);
    // There is a state, and it is neither awaiting nor ready, so the wait is over.
    expect(dropAnsweredWaits(cards, [{ status: 'done' }])).toHaveLength(0);
  });
});

describe('asks', () => {
  it.each([
    [
      { kind: 'secret-key', key: 'API_KEY' },
      { kind: 'secret', key: 'API_KEY' },
    ],
    [
      { kind: 'create_app', app_type: 'Python_App' },
      { appType: 'api', appFramework: 'fastapi' },
    ],
    [{ kind: 'confirm', targets: ['prod', 'Production', 'staging'] }, { targets: ['production'] }],
    [
      { kind: 'choice', choices: [' a ', { value: 'b', label: 'B' }, ''] },
      {
        choices: [
          { value: 'a', label: 'a' },
          { value: 'b', label: 'B' },
        ],
      },
    ],
    [
      { type: 'confirmation', question: 'Send it?' },
      { kind: 'confirm', title: 'Send it?' },
    ],
    [
      { type: 'choice', options: ['Red', { value: 'b', label: 'Blue' }] },
      { kind: 'choice', choices: [{ value: 'Red' }, { value: 'b', label: 'Blue' }] },
    ],
  ])('understands %j', (json, expected) => {
    expect(parseAgentAsks(ask(json))).toMatchObject([expected]);
  });

  it('needs what its kind needs, and is taken out of the text', () => {
    const text = `Which?\n${ask({ kind: 'secret' })}`;
    // A secret without a key gives no ask, yet its block must not be left for people to read.
    expect(parseAgentAsks(text)).toEqual([]);
    expect(stripAgentAsks(text)).toBe('Which?');
  });

  it.each([
    ['When do you ope…', 'When **do** you open on Sundays?', 'When do you open on Sundays?', undefined],
    ['Which day?', 'Which day?\n\nSunday is free.', 'Which day?', 'Sunday is free.'],
    ['Delete', 'Delete the old prices?', 'Delete', 'Delete the old prices?'],
    ['Wait…', undefined, 'Wait…', undefined],
  ])('says "%s" above "%s" once', (title, why, heading, text) => {
    // toEqual treats a key that is undefined like one that is absent, so the cases without text
    // fit either way.
    expect(askWords({ id: 'a', kind: 'question', multiple: false, title, why })).toEqual({
      title: heading,
      text,
    });
  });
});
