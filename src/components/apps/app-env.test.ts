import { expect, test } from 'vitest';
import { AppVariableValue } from '@/common/records/app-variable';
import { readAs } from '@/common/records/schema';
import { envEntries, isSecretSetting, revealedVariable, withoutEdges } from './app-env.pure';

const listed = { key: 'KEY', isSecret: true, description: 'Of the bank', masked: '••••', previewMasked: '' };

test('a variable is written back whole, whatever of it was changed', () => {
  const overridden = revealedVariable(
    { ...listed, hasPreviewOverride: true },
    { value: 'live', previewValue: 'trial' },
  );
  const kept = { key: 'KEY', isSecret: true, description: 'Of the bank' };
  expect(envEntries({ ...overridden, value: 'new' })).toEqual([
    { ...kept, value: 'new', target: ['production'] },
    { ...kept, value: 'trial', target: ['preview', 'development'] },
  ]);
  const plain = revealedVariable(
    { ...listed, hasPreviewOverride: false },
    readAs(AppVariableValue, { value: 'one', previewValue: null })!,
  );
  expect(envEntries(plain)).toEqual([
    { ...kept, value: 'one', target: ['production', 'preview', 'development'] },
  ]);
  // Customers get none because its description was changed.
  const trialOnly = revealedVariable({ ...listed, hasPreviewOverride: true }, { previewValue: 'trial' });
  expect(envEntries(trialOnly).map(({ target }) => target)).toEqual([['preview', 'development']]);
});

test.each([
  ['BRIMLET_APP_KEY', 'brm_run_1', true],
  ['DATABASE_URL', 'postgresql://shop:pass@db.local/shop', true],
  ['API_URL', 'http://localhost:3000/me@home', false],
  ['MAIL_API_KEY_2', 'x', true],
  ['SMTP_PASS', 'x', true],
  ['KEYBOARD', 'dvorak', false],
])('%s=%s is kept from view: %s', (name, value, hidden) => {
  expect(isSecretSetting(name, value)).toBe(hidden);
});

test.each([
  ['a key that was copied with its line', ' sk_1\r\n', 'sk_1'],
  ['a file that has to end with a line break', '-----BEGIN KEY-----\nMII\n', '-----BEGIN KEY-----\nMII\n'],
])('%s is saved so that it works', (_, pasted, saved) => {
  expect(withoutEdges(pasted)).toBe(saved);
});
