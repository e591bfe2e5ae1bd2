/*
 * Checks the token form of mentions, `@[type:label](value)`, from both ends: tokens are read out
 * of text, stripped to plain words and written so that reading returns the same value. The later
 * cases go the other way, matching a plain sent text against its list of mentions to rebuild chips
 * or an unsent draft. No state is shared, so the cases can run in any order.
 */
import { describe, expect, it } from 'vitest';
import {
  agentCloudIdentityFromMentions,
  buildQuarnAppMentionValue,
  isImageMention,
  type Mention,
  mentionIcon,
  mentionValueProper,
  parseMentions,
  parseQuarnAppMentionValue,
  splitMentions,
  stripMentions,
  unsentText,
  writeMention,
} from './mention-tokens.pure';

describe('tokens', () => {
  it('are read from any place in a text', () => {
    const text =
      'see@[folder:a: b](/x/y)now @[executable:git](git (/usr/bin/git)) @[skill:](s) @[robot:x](y)';
    // The type ends at the first colon, so `a: b` stays whole as a label, and balanced parentheses
    // belong to the value. `robot` yields no mention.
    expect(parseMentions(text).map(({ label, value }) => [label, value])).toEqual([
      ['a: b', '/x/y'],
      ['git', 'git (/usr/bin/git)'],
      ['', 's'],
    ]);
    expect(stripMentions(text)).toBe('see@a: bnow @git  @[robot:x](y)');
  });

  it.each<Mention>([
    { type: 'browser_tab', label: '[WIP] Plan', value: 'Plan (draft | https://a.example/x' },
    { type: 'file', label: 'a (1).txt', value: '/tmp/((deep)) a.txt' },
    { type: 'file', label: '1) Plan.pdf', value: '/tmp/1) Plan.pdf' },
    { type: 'file', label: 'a%281%29.pdf', value: '/tmp/a%281%29 %2528).pdf' },
  ])('are written so that they are read back: $label', (mention) => {
    // The words on both sides show that a value with unbalanced parentheses neither ends early nor
    // swallows what follows. A value that already holds `%28` must come back literally, not
    // decoded.
    const [read, ...more] = parseMentions(`x ${writeMention(mention)} y`);
    expect(more).toEqual([]);
    expect(read?.value).toBe(mention.value);
  });

  it('carry icons and markers after the value proper', () => {
    expect(mentionValueProper('Chat||webruntime||url:http://x')).toBe('Chat');
    expect(mentionIcon('Chat||webruntime||url:http://x')).toBe('url:http://x');
    expect(mentionIcon('Chat||webruntime')).toBeUndefined();
  });

  it('name an app by parts in any order', () => {
    expect(buildQuarnAppMentionValue('a1', '/p', 'web')).toBe('a1||path:/p||type:web');
    expect(parseQuarnAppMentionValue('a1||new:1||type:web||path: /p ')).toMatchObject({
      localPath: '/p',
      appType: 'web',
    });
    expect(parseQuarnAppMentionValue(' ||path:/p')).toBeUndefined();
  });
});

it('puts chips back into a sent text, and the rest behind it', () => {
  const mention = (label: string) => ({ type: 'file', label, value: label });
  const { segments, trailing } = splitMentions('See @a and @a.', [
    mention('a'),
    mention('a'),
    mention('See'),
    mention(''),
  ]);
  expect(segments.map((s) => (s.kind === 'text' ? s.text : s.mention))).toEqual([
    'See ',
    mention('a'),
    ' and ',
    mention('a'),
    '.',
  ]);
  expect(trailing).toHaveLength(2);
});

it('gives a message back as it was written, with its files', () => {
  const mention = (label: string) => ({ type: 'file', label, value: `/${label}` });
  const written = unsentText('See @a.txt now', [mention('a.txt'), mention('b.txt')]);
  expect(written).toBe('See @[file:a.txt](/a.txt) now @[file:b.txt](/b.txt)');
});

// A `#` in a local path is part of the name, while in a web address the query and the fragment
// come after the extension.
it.each([
  ['/photos/Wedding #12/beach #3.jpg', true],
  ['https://files.example/beach.jpg?size=2#top', true],
  ['/photos/list.txt', false],
])('knows by its place whether %s is a picture: %s', (value, isPicture) => {
  expect(isImageMention({ type: 'file', value })).toBe(isPicture);
});

it('takes the hosted agent that wrote a message out of its mentions', () => {
  const file = { type: 'file', label: 'a', value: '/a' };
  const agent = { type: 'agent_cloud_identity', label: ' ', value: 'c1', handle: ' mia ', model: ' ' };
  // The blank label gives way to the trimmed second argument, and the blank model is left out.
  expect(agentCloudIdentityFromMentions([agent, file], ' Mia ')).toEqual({
    identity: { id: 'c1', name: 'Mia', role: 'Employee', handle: 'mia' },
    mentions: [file],
  });
  expect(agentCloudIdentityFromMentions([file])).toEqual({ identity: null, mentions: [file] });
});
