/*
 * Pins down where commands that only look end and those that could do more begin. Lines of the
 * first table have to pass the bare check and get no answer for Copilot; those of the second have
 * to come back as a denial.
 */
import { expect, test } from 'vitest';
import { answerToCopilot, whyNotLooking } from './looking.pure';

test.each([
  'ls -la 2>&1 | grep "a;b" && git log -3 --format=%h',
  `rg 'export X=1|GIT_PAGER=' . ; echo "$(pwd)"`,
  'brimlet memory add "NAME=value"',
  `brimlet task create Menu --detail "$(cat <<'EOF'\nIt's "new":\n\nPRICE=5; bake\nEOF\n)" && ls`,
  'Get-ChildItem | Select-String x',
])('%s only looks', (line) => {
  expect(whyNotLooking(line)).toBeUndefined();
  expect(answerToCopilot({ toolArgs: { command: line } })).toBeUndefined();
});

// Only a here-document with a quoted delimiter is cut out before the check. After a bare `<<EOF` a
// shell still expands `$(touch made)`, so that row has to be denied.
test.each([
  'GIT_EXTERNAL_DIFF="touch made" git diff',
  'ls; export GIT_PAGER="touch made"\ngit -p log',
  'PAGER=x\ngit -p log',
  `echo "$(cat <<'EOF'\ntext\nEOF\nPAGER=x git -p log\nEOF\n)"`,
  'echo "$(cat <<EOF\n$(touch made)\nEOF\n)"',
  'echo "$(touch made)"',
  'for PAGER in x; do git -p log; done',
  'ls.sh',
  "$env:GIT_PAGER='x'; git -p log",
])('%s may do more', (line) => {
  expect(answerToCopilot({ toolArgs: { command: line } })).toMatchObject({ permissionDecision: 'deny' });
});
