/*
 * Tests two readers of what somebody types in the studio: `resolveSendTarget`, which decides the
 * app a message is about and the others it may change, and `findWorkspaceRefs`, which finds
 * workspaces in a text. Both get plain strings, with small app records and mention chips built
 * here.
 */
import { expect, test } from 'vitest';
import { resolveSendTarget } from './send-target.pure';
import { findWorkspaceRefs } from './workspace-refs.pure';

/**
 * The id equals the name, so a chip can point at an app by its name.
 */
const named = (name: string) => ({ id: name, name });
const apps = ['Shop', 'Shop Admin', 'Ops API', 'Ops Portal', 'Café', 'ร้านค้า', 'ร้านกาแฟ'].map(named);
const [shop, , opsApi] = apps;
const chip = (name: string) => ({ type: 'quarn_app', label: name, value: `${name}||path:/code` });

// Chips are taken up in their own order, and the app on screen is added last. That gives 'Ops
// Portal + Ops API + Shop'.
test.each([
  ['Make it blue', [], 'Shop'],
  ['Write to jane@opsapi.com about @opsapi/client', [], 'Shop'],
  ['Add a login to @opsapi, please', [], 'Ops API + Shop'],
  ['Like @shop, but in @shopadmin', [], 'Shop + Shop Admin'],
  [
    '@Ops Portal reads what @Ops API writes',
    [chip('Ops Portal'), chip('Ops API')],
    'Ops Portal + Ops API + Shop',
  ],
  ['Ask @designer', [], 'Shop'],
  // Signs that stand above or below a letter are a part of the word.
  ['Link @cafe and @ร้านค้า', [], 'Café + ร้านค้า + Shop'],
  ['Restart @ops', [], '"@ops" could mean Ops API or Ops Portal.'],
])('“%s” is about the right apps', (text, mentions, expected) => {
  const target = resolveSendTarget({ shown: shop!, apps, text, mentions });
  // An error is cut before its advice, so a row states only which apps were in doubt.
  const said =
    'error' in target
      ? target.error.split(' Pick')[0]
      : [target.app, ...target.others.map(({ app }) => app)].map(({ name }) => name).join(' + ');
  expect(said).toBe(expected);
});

test('the app that was picked outranks what a text names, which can still be changed', () => {
  const target = { picked: opsApi!, shown: shop!, apps, text: 'Call it from @shop', mentions: [] };
  expect(resolveSendTarget(target)).toEqual({ app: opsApi, others: [{ app: shop, token: 'shop' }] });
  // A picked app also settles a name that would otherwise be ambiguous: no error, and neither
  // candidate is added.
  expect(resolveSendTarget({ ...target, text: 'Restart @ops' })).toEqual({ app: opsApi, others: [] });
});

// The quoted and the hyphenated spelling count as one workspace, and the mail address yields none.
test('workspaces are found however they are written, each once', () => {
  const text = 'Cut @"Summer film" and @summer-film like @फ़िल्म, Video workspace 2; mail jane@winter.com';
  const found = findWorkspaceRefs(text).map(({ query }) => query);
  expect(found).toEqual(['summer film', 'फ़िल्म', 'video workspace 2']);
});
