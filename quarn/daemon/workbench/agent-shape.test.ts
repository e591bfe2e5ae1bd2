/*
 * Checks the source readers one by one on small snippets, then readAgentShape on whole folder
 * listings. The table calls a reader with a single source text, so a row needs no setup and shares
 * no state with another. The last test covers which paths count as parts of an agent and which
 * notes follow from them.
 */
import { expect, test } from 'vitest';
import { readAgentShape } from './agent-shape';
import {
  approvalFrom,
  connectionAuthFrom,
  connectionKindFrom,
  dynamicCapabilityCountFrom,
  leadingCommentFrom,
  memoryBackendFrom,
  modelFrom,
  purposeFrom,
  sandboxFrom,
  skillDescriptionFrom,
  toolDescriptionFrom,
} from './agent-shape-source';

/**
 * 402 characters, over the 240 that a purpose may have. The full stop at index 100 lies beyond the
 * 80 that a sentence must pass, so the cut falls right behind it; the row of 300 z has no stop and
 * ends in an ellipsis instead.
 */
const LONG = `${'x'.repeat(100)}. ${'y'.repeat(300)}`;

test.each<[read: (source: string) => unknown, source: string, found: unknown]>([
  [purposeFrom, '# Shop\r\n\r\n## Who\r\nSells cakes\r\nto people.\r\n\r\nMore.', 'Sells cakes to people.'],
  [purposeFrom, '\uFEFF---\nname: x\n---\nSells cakes.', 'Sells cakes.'],
  [purposeFrom, LONG, `${'x'.repeat(100)}.`],
  [purposeFrom, 'z'.repeat(300), `${'z'.repeat(240)}…`],
  [purposeFrom, '# Only\n\n## headings', null],
  [
    skillDescriptionFrom,
    "---\ndescription: Use when a customer's cake is late\n---\nText",
    "Use when a customer's cake is late",
  ],
  [skillDescriptionFrom, '# Refunds\n\nHow to refund.', 'How to refund.'],
  [modelFrom, "defineAgent({ model: brimletGateway('openai/gpt') })", 'openai/gpt'],
  [modelFrom, 'defineAgent({ model: "a/b" })', 'a/b'],
  [modelFrom, 'defineAgent({ model })', null],
  [
    toolDescriptionFrom,
    `tool({\n  // description: 'old'\n  description: 'It\\'s ' +\n    "new",\n})`,
    "It's new",
  ],
  [
    toolDescriptionFrom,
    '/**\n * Finds an order\n * by its number.\n *\n * Slowly.\n */\nexport default x',
    'Finds an order by its number.',
  ],
  [toolDescriptionFrom, `description: \`Finds \${what}\``, null],
  [leadingCommentFrom, 'const x = 1; /** later */', null],
  [approvalFrom, 'tool({ approval: once( ), x })', 'once'],
  [approvalFrom, 'tool({ approval: always({ over: 10 }) })', 'custom'],
  // What is commented out or only spoken of protects nobody.
  [approvalFrom, "tool({ description: 'approval: always()' /* approval: always() */ })", null],
  [connectionKindFrom, 'defineMcpClientConnection ({})', 'mcp'],
  [connectionAuthFrom, 'auth: defineInteractiveAuthorization({ getToken: f })', 'interactive'],
  [connectionAuthFrom, 'defineMcpClientConnection({ getToken: async () => KEY })', 'static'],
  [connectionAuthFrom, '{ getToken: async ({ caller }) => keys[caller.id] }', 'per-caller'],
  [connectionAuthFrom, '{}', 'unknown'],
  [
    sandboxFrom,
    "sandbox: { backend: 'vm', network: { policy: 'deny-all' } }",
    { backend: 'vm', networkPolicy: 'deny-all' },
  ],
  [dynamicCapabilityCountFrom, 'a: defineDynamic({}), // defineDynamic(\n b: defineDynamic({})', 2],
  [memoryBackendFrom, `import { db } from '@brimlet/app';\ndefineMemoryProvider({})`, 'db'],
  [memoryBackendFrom, 'defineMemoryProvider({})', 'custom'],
  [memoryBackendFrom, 'defineMemory({ provider: fileMemory() })', 'file'],
])('%o of %j', (read, source, found) => {
  expect(read(source)).toEqual(found);
});

test('finds parts where the framework does, and says only what makes an agent useless', () => {
  // The leading ./ must not hide refund, while tools/billing/ and what lies in it are no tools.
  // Both skill paths stand for the one name refunds. Exactly 40 words of instructions are no
  // longer few, which together with the tools and the line channel leaves notes empty.
  const shape = readAgentShape({
    paths: [
      'instructions.md',
      './tools/refund.ts',
      'tools/lookup.ts',
      'tools/billing/',
      'tools/billing/deep.ts',
      'channels/eve.ts',
      'channels/line.ts',
      'skills/refunds.md',
      'skills/refunds/steps.md',
    ],
    instructions: 'word '.repeat(40),
  });
  expect(shape).toMatchObject({
    tools: [{ name: 'lookup', description: null }, { name: 'refund' }],
    channels: [{ id: 'eve', route: '/eve/v1/session', builtIn: true }, { id: 'line' }],
    skills: ['refunds'],
    notes: [],
  });
  // One path is enough to count as an agent, so three notes come in the order in which notesOn
  // checks: no words, no tools, only the built-in channel.
  expect(readAgentShape({ paths: ['agent.ts'] }).notes.map((note) => note.slice(0, 22))).toEqual([
    'This agent has no inst',
    'It can talk, but it ca',
    'It is reachable for te',
  ]);
  // With no paths even the given eval source is dropped, and the built-in channel isn't added.
  expect(readAgentShape({ paths: [], evalSources: new Map([['a', 'x']]) })).toMatchObject({
    scaffolded: false,
    channels: [],
    evals: [],
  });
});
