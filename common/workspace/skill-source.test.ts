/*
 * Checks how text typed as a plain repository or a whole install command becomes a repository with
 * an optional skill name, and which texts count as a command that can't be read.
 */
import { expect, test } from 'vitest';
import { isUnreadCommand, parseSkillInstallInput } from './skill-source.pure';

// A name given separately is trimmed and wins over the command's own, so `other` replaces `notes`.
// `--skills` doesn't count as `--skill`, and blank text gives null even with a name.
test.each([
  ['$ npx skills add acme/guides --skill notes -y', '', { repo: 'acme/guides', skill: 'notes' }],
  ['bunx skills add "acme/guides" --skill="notes"', ' other ', { repo: 'acme/guides', skill: 'other' }],
  ['npx skills add acme/guides --skills notes', '', { repo: 'acme/guides' }],
  ['npx skills@latest add acme/guides', '', { repo: 'acme/guides' }],
  [' acme/guides ', 'notes', { repo: 'acme/guides', skill: 'notes' }],
  // The installer refuses it whole, instead of running with an option that nobody saw.
  ['npx skills add --all', '', { repo: 'npx skills add --all' }],
  ['  ', 'notes', null],
])('%j with the name %j', (text, named, source) => {
  expect(parseSkillInstallInput(text, named)).toEqual(source);
});

test('takes a command that names no repository for none', () => {
  const sources = ['npx skills add --all', '$ npx skills add', 'acme/guides', './my skills', 'C:\\my skills'];
  // Only the first two match: a space in a path doesn't make it a command.
  expect(sources.filter(isUnreadCommand)).toEqual(sources.slice(0, 2));
});
