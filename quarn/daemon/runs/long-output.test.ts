/*
 * Feeds very long texts to the functions that read what agents, servers, web pages and pasted text
 * bring in, and fails when one of them takes too long. Each piece is blown up to one long run in
 * TEXTS, and each row of the table wraps such a text in the form its reader expects. The test then
 * reads the texts one after the other and collects the slow ones. What the readers return is not
 * looked at, only the time they need.
 */
import { expect, test } from 'vitest';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { parseEnvText } from '@/common/apps/env-lines.pure';
import {
  parseAgentAsks,
  parseAgentCards,
  stripAgentAsks,
  stripAgentCards,
} from '@/common/cards/agent-blocks.pure';
import { readAgentText } from '@/common/cards/agent-text.pure';
import { requestNoticeFor } from '@/common/cards/message-type.pure';
import { nextStepLabel, parseNextSteps } from '@/common/cards/next-steps.pure';
import { localArtifactPath } from '@/common/files/path-text.pure';
import { classifyStepResource } from '@/common/steps/step-resource.pure';
import { detectSubagentCommand } from '@/common/steps/subagent-command.pure';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { getAdapter } from '@/quarn/daemon/agents/agent-adapters';
import { classify, meaningfulError } from '@/quarn/daemon/agents/agent-health.pure';
import { describeCommand } from '@/quarn/daemon/agents/command-titles.pure';
import { describeFileAction, describeToolName } from '@/quarn/daemon/agents/step-language.pure';
import { runningElsewhereFrom } from '@/quarn/daemon/apps/next-dev-lock';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { extractReply, parseEveStream } from '@/quarn/daemon/workbench/agent-reply.pure';
import { readVerifyToolResult } from '@/quarn/daemon/workbench/verify-tool-result';
import { isTangled, tidyMarkdown } from '@/src/components/common/markdown-text.pure';
import { highlightsOf } from '@/src/components/composer/mention/inline-highlight.pure';
import { readBrimletStep } from '@/src/components/conversation/steps/brimlet-steps.pure';
import { parseReadOutput } from '@/src/components/conversation/steps/step-files.pure';
import { displayStepTitle, readStep } from '@/src/components/conversation/steps/step-reading.pure';
import { formatStepResults } from '@/src/components/conversation/steps/step-results.pure';
import { extractLinks } from '@/src/components/conversation/thread/link-extraction.pure';
import { cpuTime } from '@/test/cpu-time';
import { readUnfurl } from './link-card.pure';
import { errorCardBlock } from './run-errors.pure';
import { parseSubagentActions } from './subagent-trace';
import { clean } from './terminal-capture';

/** What takes time by the square of it needs seconds for that much, everything else a small part of the limit. */
const LENGTH = 200_000;
/**
 * Holds for one row and one text. A row that calls several readers shares it among them. At this
 * length a linear reader takes some 200,000 steps, a quadratic one about 40,000,000,000, so the
 * limit needn't be exact to tell them apart.
 */
const LIMIT_MS = 500;
/**
 * Characters that patterns for Markdown, JSON, paths, links and shell commands tend to start or
 * stop at, so that a run of them offers a new start at each place. A piece may have any length up
 * to LENGTH: repeat drops the fraction, so '*a_' is repeated 66,666 times and gives 199,998
 * characters.
 */
const PIECES = [
  'x',
  'iVBORw0KGgo/AAAA+NSUhEUg',
  ' ',
  '\n',
  '{',
  '}',
  '(',
  '[',
  ']',
  '*',
  '*a_',
  '.',
  ').',
  '/',
  '$(',
];
/** What follows a long run decides whether a pattern tries it again from each of its characters. */
const TEXTS = PIECES.map((piece) => `a ${piece.repeat(LENGTH / piece.length)}\t~`);

/**
 * Puts the same text wherever an event can carry one, and gives each adapter all the shapes,
 * whichever its own agent writes. The adapters run within one measurement, so their times add up
 * against the limit.
 */
const inEachFormat = (text: string) => {
  // The text stands under three input names at once, so it is met whether a reader goes by the
  // path, the content or the command.
  const call = { type: 'tool_use', name: 'Write', input: { file_path: text, content: text, command: text } };
  const message = { content: [call, { type: 'text', text }, { type: 'tool_result', content: text }] };
  const item = { type: 'command_execution', command: text, aggregated_output: text };
  for (const agent of ROLE_AGENTS) {
    // An agent in the list without an adapter makes this throw, which fails the row instead of
    // passing over that agent.
    const { parseEvent } = getAdapter(agent)!;
    // The same message goes in under both types, so calls, words and results are each tried as
    // coming from either side.
    for (const type of ['assistant', 'user']) parseEvent({ type, message });
    parseEvent({ type: 'item.completed', item });
  }
};

/** Everything runs on one event loop: a reader that takes long over one agent's text holds up all the others. */
test.each<[string, (text: string) => unknown]>([
  ['lines of agent tools', inEachFormat],
  ['titles of commands', (text) => describeCommand(text, text)],
  ['titles of scripts', (text) => describeCommand(`sudo bash -c "cd x && ${text}"`)],
  ['titles of files', (text) => describeFileAction('edit', text)],
  ['titles of tools', (text) => describeToolName(text, { path: text })],
  [
    'resources',
    (content) =>
      classifyStepResource({
        tool: 'Write',
        input: { content },
        context: { skills: ['brand'], references: [{ id: 'r', kind: 'folder', value: 'docs/brand' }] },
      }),
  ],
  ['cards', (text) => [parseAgentCards(text), stripAgentCards(text), stripAgentCards(`brimlet ${text}`)]],
  ['questions', (text) => [parseAgentAsks(`brimlet ${text}`), stripAgentAsks(`brimlet ${text}`)]],
  ['notices', (content) => requestNoticeFor({ role: 'assistant', content })],
  ['suggestions', (text) => parseNextSteps(`${text}\nNEXT: ${text}`)],
  ['labels of suggestions', nextStepLabel],
  ['redaction', redact],
  ['handed work', (text) => [detectSubagentCommand(text), parseSubagentActions('claude_code', text)]],
  ['verdicts', readVerifyToolResult],
  [
    'failures',
    (text) => [
      classify('claude', text),
      meaningfulError(text),
      errorCardBlock('Failed', `http://a${text.slice(2)}`),
    ],
  ],
  ['terminals', clean],
  ['messages', (text) => [isTangled(text), tidyMarkdown(text), readAgentText(text), extractLinks(text)]],
  ['steps', (text) => readStep({ input: { command: text }, output: { stdout: text }, error: text })],
  ['steps that edit', (command) => displayStepTitle({ title: 'Edit text in a file', input: { command } })],
  ['steps of Brimlet', (text) => readBrimletStep(`brimlet ${text}`, text)],
  ['results', (text) => [parseReadOutput(text), formatStepResults(text)]],
  // And what else comes from elsewhere.
  ['output of servers', (text) => [runningElsewhereFrom(text), stripAnsi(text)]],
  ['settings', (text) => parseEnvText(text)],
  ['web pages', (text) => readUnfurl(`<html>${text}`, 'https://example.com')],
  ['answers of apps', (text) => [parseEveStream(text), extractReply('text/plain', text)]],
  ['addresses', (text) => localArtifactPath(text, text)],
  ['pasted text', highlightsOf],
])('reads long %s in time', (_, read) => {
  // Goes through all the texts instead of stopping at the first slow one, so one failure names
  // each piece that a reader can't cope with. Exactly 500 still passes.
  const slow = TEXTS.filter((text) => cpuTime(() => read(text)) > LIMIT_MS);
  // Comparing the beginnings keeps a failure readable: 30 characters are enough to recognise the
  // repeated piece, where the whole text would print some 200,000.
  expect(slow.map((text) => text.slice(0, 30))).toEqual([]);
});
