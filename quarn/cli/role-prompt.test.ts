/*
 * Checks which passages `buildPrompt` puts into a teammate's briefing, by looking for telltale
 * phrases instead of comparing the whole text. The option tests go through `briefing`, whose role
 * and request are empty, so what shows up there comes from the options and their defaults. Vitest
 * lifts the mock above the imports, so the prompt is built with the replaced `onceBuilt` from the
 * start. The sample blocks in the prompt are read back with the app's own parsers, and `samePath`
 * is tried by itself at the end.
 */
import { describe, expect, it, vi } from 'vitest';
import type { RoleConfig } from '@/common/agents/agent-config';
import { parseAgentAsks, parseAgentCards } from '@/common/cards/agent-blocks.pure';
import { buildPrompt, type PromptOptions, samePath } from './role-prompt.pure';

// Texts are tried as they read once every command works.
vi.mock('@/common/workspace/coming-commands', () => ({ onceBuilt: (_: string, text: string) => text }));

const briefing = (options?: PromptOptions) => buildPrompt({}, '', options);
/**
 * The cast stands in for the fields left out here. The manager row expects this teammate as
 * `designer (codex): Draws.`.
 */
const designer = { role: 'designer', agent: 'codex', enabled: true, instructions: 'Draws.' } as RoleConfig;

describe('buildPrompt', () => {
  it('puts the role first and the request last, with memory and history right before it', () => {
    // The spaces around the instructions and the request are there to be trimmed.
    const text = buildPrompt({ instructions: ' You design. ' }, ' Draw a logo. ', {
      projectMemory: 'Memory.',
      taskHistory: 'History.',
    });
    // Both ends are anchored, so this checks order as well as presence: nothing may stand before
    // the role or after the request, and one empty line parts the last three pieces. `[\s\S]+` is
    // needed because a dot stops at a line break.
    expect(text).toMatch(/^You design\.\n\nHOW TO WRITE[\s\S]+\n\nMemory\.\n\nHistory\.\n\nDraw a logo\.$/);
    // Blank counts as absent: a request or memory of one space has to give the very text of an
    // empty briefing, without a stray empty line.
    expect(buildPrompt({ instructions: '' }, ' ', { projectMemory: ' ' })).toBe(briefing());
  });

  // Each row holds a name, the options, the phrases that must appear and those that must not. An
  // empty list checks nothing on its side. The first row shows what is taught by default, so rows
  // that set `false` show what an option takes away: `brimlet decision create` is there for `{}`
  // and gone with `sdlcEntities: false`.
  it.each<[string, PromptOptions, string[], string[]]>([
    [
      'nothing',
      {},
      ['does not read code', 'uuids', 'brimlet decision create', 'brimlet doc create', 'browser'],
      ['brimlet board', 'Working folder', 'off-limits', 'grade it', 'dev server must run'],
    ],
    ['no tracking', { sdlcEntities: false }, ['HOW TO WRITE'], ['brimlet decision', 'brimlet doc create']],
    [
      'no phases',
      { phases: false },
      ['brimlet decision list', 'brimlet decision create'],
      ['When the work has phases'],
    ],
    [
      'no drawing',
      { designTokens: false },
      ['brimlet-card'],
      ['brimlet design show', 'brimlet image generate', 'design/references'],
    ],
    [
      'no payments and no reply style',
      { payments: false, replyStyle: false },
      ['brimlet-card', 'brimlet-ask'],
      ['Payments:', 'How to write your reply'],
    ],
    [
      'a sparing use of the screen',
      { computerUse: 'sparing' },
      ['drive the browser', 'never to grade it'],
      [],
    ],
    ['no screen', { computerUse: false }, [], ['drive the browser', 'brimlet tool']],
    ['recorded pages', { proposalCanvas: true }, ['RECORD EVERY PAGE', '--kind design --promote'], []],
    [
      'a Python API',
      { appType: 'api', framework: 'fastapi' },
      ['brimlet_python_api_instruction.md'],
      ['brimlet_hono'],
    ],
    [
      'an API without framework',
      { appType: 'api' },
      ['brimlet_hono_api_instruction.md', '/openapi.json'],
      ['brimlet_python_api'],
    ],
    [
      'a web app with a port',
      { appType: 'web', appPort: 5842 },
      ['must run on port 5842'],
      ['.brimlet/instructions'],
    ],
    ['Auto', { autonomy: 'auto' }, ['Autonomy:'], ['Approval:']],
    ['Ask', { autonomy: 'ask' }, ['Approval:'], ['Autonomy:']],
    [
      'a role that changes no files',
      { autonomy: 'plan', changesFiles: false, workingDirectory: '/w' },
      ['Looking only:', 'git log', 'brimlet versions', 'brimlet artifact list'],
      ['brimlet deploy', 'brimlet restore', 'nohup'],
    ],
    [
      'work in a folder of the owner',
      { workingDirectory: '/w', ownFolders: ['/code/invoicer'] },
      ['  - /code/invoicer\n', 'when they ask for a commit'],
      ['the only place for this work'],
    ],
    [
      'a manager',
      {
        delegation: true,
        inspection: true,
        roles: [designer],
        agentRouting: 'ROUTING',
        playbook: 'PLAYBOOK',
      },
      ['designer (codex): Draws.', 'DO NOT START AN AGENT YOURSELF', 'ROUTING', 'PLAYBOOK'],
      ['CHECKING WHAT WAS PROMISED', 'Sending someone'],
    ],
    [
      'a step of a plan',
      { inspection: true, agentRouting: 'ROUTING' },
      ['brimlet goal check', 'claude_code, codex', '--read-only'],
      ['ROUTING', 'DO NOT START AN AGENT'],
    ],
  ])('teaches what belongs to %s', (_what, options, taught, left) => {
    const text = briefing(options);
    for (const words of taught) expect(text).toContain(words);
    // A missing phrase proves something only while the prompt still uses that wording elsewhere,
    // so change both together. `ROUTING`, for one, is expected for the manager and ruled out for a
    // step of a plan.
    for (const words of left) expect(text).not.toContain(words);
  });

  it('costs noticeably less without what a checking step cannot act on', () => {
    const trimmed = briefing({ phases: false, designTokens: false, payments: false });
    // Counted in characters, for all three options together. A lower bound leaves room to reword
    // the passages.
    expect(briefing().length - trimmed.length).toBeGreaterThan(2_000);
  });

  it('names the apps around the working folder', () => {
    // The entries differ on purpose: a padded name and a closing slash, `dir` in place of `path`
    // without a name, and one with neither id nor folder.
    const projectApps = [
      { appId: 'a1', appName: ' Shop ', path: '/work/p/a1/' },
      { appId: 'a2', dir: '/work/p/a2' },
      { appName: 'no id' },
    ];
    // The working folder lacks the closing slash that the app's path has, and still has to be
    // found as the same folder.
    const inApp = briefing({ workingDirectory: '/work/p/a1', projectApps });
    // The name is trimmed, but the path is printed as it was given, slash included.
    expect(inApp).toContain('  - Shop  —  /work/p/a1/   (you are here)\n  - (unnamed app)  —  /work/p/a2\n');
    expect(inApp).toContain('It is the folder of Shop.');
    expect(inApp).toContain('brimlet checkpoint');
    // Now the working folder is the parent of the apps and none of them itself, which calls for
    // other words.
    const around = briefing({ workingDirectory: '/work/p', projectApps });
    expect(around).toContain("the project's apps are subfolders");
    // The folder in which that app began is still there.
    const linked = [...projectApps, { appId: 'a3', appName: 'Blog', path: '/home/ada/blog' }];
    const elsewhere = briefing({ workingDirectory: '/work/p', projectApps: linked });
    expect(elsewhere).toContain("a subfolder that isn't listed is out of use");
    // Without a list of apps the folder stands alone. The row with `ownFolders` rules out this
    // same phrase.
    expect(briefing({ workingDirectory: '/work/p/a1' })).toContain('the only place for this work');
  });

  it('lists skills, references and servers in one line each', () => {
    // The role names a skill of its own while the options bring a `skillIndex`; the index has to
    // win, so `unused` must not turn up.
    const text = buildPrompt(
      {
        skills: ['unused'],
        apps: ['GMAIL', 'SLACK'],
        references: [
          { id: '1', kind: 'url', value: 'https://a.example', description: 'prices' },
          { id: '2', kind: 'folder', value: 'docs' },
          { id: '3', kind: 'doc', value: ' ' },
        ],
      },
      '',
      {
        skillIndex: [{ name: 'seo', path: '/s/SKILL.md', description: 'Search' }, { name: '' }],
        mcpInPreamble: [{ name: 'crm' }],
      },
    );
    // The line breaks at both ends hold the entry to a line of its own.
    expect(text).toContain('\n- seo [/s/SKILL.md] — Search\n');
    expect(text).toContain('\n- URL https://a.example — prices\n- folder docs\n');
    expect(text).toContain('(toolkit slugs): GMAIL, SLACK.');
    expect(text).toContain('meant for you: crm.');
    expect(text).not.toContain('unused');
  });

  it('shows blocks that the app can read', () => {
    // `toMatchObject` also compares the length of an array, so the briefing must hold exactly one
    // ask and, below, exactly three cards in this order. Another sample block in the prompt needs
    // an entry here.
    expect(parseAgentAsks(briefing())).toMatchObject([{ kind: 'secret', key: 'STRIPE_SECRET_KEY' }]);
    expect(parseAgentCards(briefing())).toMatchObject([
      { kind: 'result', verdict: 'done' },
      { kind: 'stats' },
      { kind: 'checklist' },
    ]);
  });
});

// The platform is passed in, so these cases give the same answer on whatever machine runs them.
it('tells folders apart by letter case only on Linux', () => {
  expect(samePath('/Work/App/', '/work/app', 'darwin')).toBe(true);
  expect(samePath('/Work/App/', '/work/app', 'linux')).toBe(false);
  // A closing slash and a `.` step make no difference on Linux either, so the `false` above comes
  // from letter case alone.
  expect(samePath('/work/./app', '/work/app/', 'linux')).toBe(true);
  // Two unknown folders are not the same folder.
  expect(samePath(undefined, undefined)).toBe(false);
});
