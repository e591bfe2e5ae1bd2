import { expect, test } from 'vitest';
import { parseSkillInstallInput } from './skill-source.pure';

test.each([
  ['$ npx skills add acme/guides --skill notes -y', '', { repo: 'acme/guides', skill: 'notes' }],
  ['bunx skills add "acme/guides" --skill="notes"', ' other ', { repo: 'acme/guides', skill: 'other' }],
  ['npx skills add acme/guides --skills notes', '', { repo: 'acme/guides' }],
  [' acme/guides ', 'notes', { repo: 'acme/guides', skill: 'notes' }],
  // The installer refuses it whole, instead of running with an option that nobody saw.
  ['npx skills add --all', '', { repo: 'npx skills add --all' }],
  ['  ', 'notes', null],
])('%j with the name %j', (text, named, source) => {
  expect(parseSkillInstallInput(text, named)).toEqual(source);
});
