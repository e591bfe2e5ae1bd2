import { afterEach, describe, expect, it } from 'vitest';
import { clearKnownSecrets, registerSecret } from '@/quarn/daemon/server/redact.pure';
import { cpuTime } from '@/test/cpu-time';
import { describeCommand } from './command-titles.pure';
import {
  describeAppAction,
  describeCapability,
  describeDaemonPath,
  describeFileAction,
  describeToolName,
  short,
  TOOL_PHRASES,
} from './step-language.pure';

afterEach(clearKnownSecrets);

describe('titles of tool calls', () => {
  it.each([
    [describeToolName('readFile', { path: '/a/b/api.md' }), 'Read api.md'],
    [describeToolName('browserOpen', { url: 'https://example.org/x?y' }), 'Open example.org in the browser'],
    [
      describeToolName('launchApp', { name: 'Microsoft Visual Studio Code Insiders' }),
      'Open Microsoft Visual…',
    ],
    [describeToolName('readFile', { path: '/a/$&.md' }), 'Read $&.md'],
    [describeToolName('someFutureTool'), 'Some future tool'],
    [describeToolName(undefined), 'Use a computer tool'],
    [describeCapability('browser', 'browserOpen'), 'Open a page in the browser'],
    [describeCapability('mcp', 'someNewThing'), 'Connected tool: some new thing'],
    [describeCapability('file-browser'), 'Work with the browser'],
    [describeCapability('quantum'), 'Use a computer tool'],
    [describeAppAction('GMAIL_SEND_EMAIL', 'gmail'), 'Gmail — send email'],
    [describeAppAction('ACMECRM_CREATE_LEAD'), 'Acmecrm create lead'],
    [describeAppAction('', 'gmail'), 'Use Gmail'],
    [describeAppAction(''), 'Use a connected app'],
    [describeFileAction('edit', String.raw`C:\Users\me/project\Home.tsx`), 'Update Home.tsx'],
    [describeFileAction('read', ''), 'Read a file'],
    [describeDaemonPath('/v1/deploy', 'POST'), 'Deploy the app'],
    [describeDaemonPath('/v1/projects/p1/env', 'post'), 'Save a project setting'],
    [describeDaemonPath('/v1/projects/p1/env'), 'Check the project settings'],
    [describeDaemonPath('/v1/work-items'), 'Use Brimlet (work items)'],
    [describeDaemonPath('/nope'), null],
  ])('%s', (title, expected) => {
    expect(title).toBe(expected);
  });

  it('knows every computer tool, and cuts long words only where it must', () => {
    expect(TOOL_PHRASES.size).toBe(75);
    expect(short('aaaaaaaaaaa bbbbbbbbbbbbbbbbb', 24)).toBe('aaaaaaaaaaa bbbbbbbbbbb…');
  });

  it('masks a secret that the agent put into its call', () => {
    registerSecret('hunter2hunter2');
    expect(describeFileAction('read', '/tmp/hunter2hunter2.txt')).toBe('Read [redacted].txt');
    expect(describeToolName('readFile', { path: '/x/AKIAABCDEFGHIJKLMNOP' })).toBe('Read [redacted]');
  });
});

describe('titles of shell commands', () => {
  const token = 'f'.repeat(64);
  const review = (extra: string) =>
    `/bin/zsh -lc "sed -n '1,240p' .brimlet/instructions/api.md && sed -n '1,240p' .claude/skills/brimlet/SKILL.md && brimlet task show && brimlet decision list && brimlet goal list${extra}"`;

  it.each([
    ['cat ~/.brimlet/session.json', 'Check the Brimlet connection'],
    [
      `curl -s -H "Authorization: Bearer ${token}" http://127.0.0.1:4021/v1/tool/list`,
      'Check the available computer tools',
    ],
    [
      `curl --unix-socket ~/.brimlet/quarn.sock -X POST -H 'x: /v1/no' http://d/v1/tool/browserOpen -d '{"url":"http://x/v1/y"}'`,
      'Open a page in the browser',
    ],
    ['curl https://api.example.com/v1/chat', 'Get something from the web'],
    ['cd app && npm run build', 'Build the app'],
    ['brimlet task create --help', 'Read how Brimlet works'],
    ['sudo timeout 300 npm run build', 'Build the app'],
    ['timeout 600 bash -lc "npm test"', 'Run the tests'],
    [String.raw`"C:\Program Files\PowerShell\7\pwsh.exe" -NoProfile -Command 'npm test'`, 'Run the tests'],
    ['powershell -Command "Get-Content notes.md"', 'Read notes.md'],
    ['cmd /d /s /c "npm run build"', 'Build the app'],
    ['/usr/bin/env CI=1 node report.js', 'Run report.js'],
    ['uv run pytest -q', 'Run the tests'],
    ['make test', 'Run the tests'],
    ['cd /tmp/app\r\nnpm test\r\necho done', 'Run the tests'],
    ['. ./env.sh && npm test', 'Run the tests'],
    ['(cd web && CI=1 pnpm --filter shop test) 2>&1 | tail -20', 'Run the tests'],
    [
      'TOKEN=$(jq -r .token a.json | tr a b); git commit -m "fix; it && that"',
      'Save the changes to version history',
    ],
    ['git -C app push origin main', 'Upload the changes'],
    ['codex exec --json "Write the menu"', 'Ask Codex'],
    ['claude --version', 'Check Claude Code'],
    ['python3 scripts/report.py --year 2026', 'Run report.py'],
    ["python3 - <<'EOF'\nprint(1)\nEOF", 'Run a Python script'],
    ["cat > docs/notes.md <<'EOF'\nrm -rf all\nEOF", 'Save notes.md'],
    ['rm -rf dist', 'Delete files'],
    ["sed -i.bak 's/old/new/g' config.env", 'Update text in a file'],
    ["awk -i inplace '{print $1}' data.csv", 'Update text in a file'],
    ["awk '{print $1; print $2}' data.csv", 'Read data.csv'],
    ["sed -n '1,240p' .brimlet/instructions/api.md", 'Read api.md'],
    ["sed -n 's/a|b/c/p' notes.txt", 'Read notes.txt'],
    [review(''), 'Review project instructions and records'],
    [review(' && rm x'), 'Read api.md'],
    [review(' && brimlet task update --status done'), 'Read api.md'],
    ['brimlet deploy --prod --watch --json', 'Publish the app to production'],
    ['brimlet deploy', 'Deploy a preview of the app'],
    ['brimlet tool run browserOpen', 'Open a page in the browser'],
    ['brimlet connection run GOOGLESHEETS_BATCH_GET --json', 'Google Sheets — batch get'],
    ['brimlet app run ACMECRM_CREATE_LEAD', 'Acmecrm create lead'],
    ['brimlet connection run', 'Use a connected app'],
    ['for id in a b; do\n  brimlet task subtask remove $id\ndone', 'Remove a subtask'],
    ['brimlet task frobnicate', 'Work on the task'],
    ['brimlet frobnicate', 'Use Brimlet'],
    ['frobnicate --now', 'Run the frobnicate command'],
    ['~/brimlet/acme/shop/web-1a2b3c4d --now', 'Run a command'],
    ['', 'Run a command'],
    [undefined, 'Run a command'],
  ])('%s', (command, title) => {
    expect(describeCommand(command)).toBe(title);
  });

  it("takes the agent's description only where the vocabulary is silent", () => {
    expect(describeCommand('npm test', 'Try it')).toBe('Run the tests');
    expect(describeCommand('frobnicate', 'Turn the\tknobs')).toBe('Turn the\tknobs');
  });

  it.each([
    `curl -H "Authorization: Bearer ${token}" http://127.0.0.1:4021/v1/projects/p1/env`,
    'STRIPE_KEY=sk_live_abcdefghijklmnopqrstuv npm run deploy',
    'psql "postgres://app:s3cr3tpass@db.example.com/main?sslmode=require" -c "select 1"',
    'brimlet env set OPENAI_API_KEY sk-proj-abcdefghijklmnopqrstuvwx',
    `echo ${token} > /tmp/t && curl -F "file=@/tmp/t" https://example.com/upload`,
    'cat "$(ls -t | head -1)" | sk-proj-abcdefghijklmnopqrstuvwx',
    `./run --token=${token} | tee out`,
  ])('shows neither syntax nor secrets of %s', (command) => {
    const title = describeCommand(command);
    expect(title.length).toBeGreaterThan(3);
    expect(title.length).toBeLessThan(70);
    expect(title).not.toMatch(/[|&;>$]|--|Bearer|sk[-_]|s3cr3t|f{10}/);
  });

  it('survives hostile commands in time', () => {
    const took = cpuTime(() => {
      for (const text of ['npx ', 'sudo ', 'python -m ', '"$(', "bash -c '", 'sed -i.', 'a;', '/skills/'])
        expect(describeCommand(text.repeat(20_000))).not.toBe('');
    });
    expect(took).toBeLessThan(5_000);
  });

  it('never calls a subtask a step', () => {
    for (const words of [
      '',
      'show',
      'move',
      'done',
      'approval request',
      'subtask',
      'subtask add',
      'subtask send-back',
    ]) {
      expect(describeCommand(`brimlet task ${words}`)).not.toMatch(/\bsteps?\b/i);
    }
  });
});
