/*
 * Checks that checkNames tells of send alone among several names that occur twice.
 */
import { expect, test } from 'vitest';
import { checkNames } from './check-names.mjs';

test('a name that two modules export is told, unless both speak of one thing', () => {
  // Mail is a value and a type of one module, own is exported once, and both erase modules count
  // as one place.
  const files = {
    'core/mail.ts':
      'export async function send() {}\nexport const Mail = record();\nexport type Mail = 1;\nconst own = 1;',
    'pages/chat.ts': 'export const send = 1;\nexport const own = 2;',
    'src/actions/mail.ts': "export const erase = changes('erase');",
    'src/actions/server/mail.ts': 'export async function erase() {}',
    'stand-ins/desktop/menu.ts': 'export class Mail {}',
  };
  expect(checkNames(Object.entries(files))).toEqual([
    'core/mail.ts and pages/chat.ts both export send. Say in one of them what it is about.',
  ]);
});
