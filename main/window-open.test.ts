/*
 * Checks the window rules with tables of addresses, each row a call and its expected answer, then
 * the developer-tools switch and the menu filter. The functions from `window-open.pure` keep no
 * state, so the tests don't depend on their order. The last test also builds the real application
 * menu, to see that it obeys the same switch.
 */
import { expect, test } from 'vitest';
import type { MenuItemConstructorOptions } from '@/desktop/runtime';
import { applicationMenu } from './application-menu';
import {
  areDeveloperToolsEnabled,
  isAppRoute,
  isExternalAddress,
  removeDeveloperToolsMenuItems,
  windowOpenRule,
} from './window-open.pure';

// The rows sit at the edges of the host check: a payment host is `stripe.com` itself or ends in
// `.stripe.com`, so `notstripe.com` goes to the browser. With `width=600` alone no height is
// found, which gives `NaN` and falls back to 720. An origin includes its port, so `localhost:3000`
// isn't the app's own.
test.each([
  [
    'https://js.stripe.com/3ds',
    'width=480,height=720,scrollbars=yes',
    { open: 'payment', width: 480, height: 720 },
  ],
  ['https://stripe.com/', 'width=600', { open: 'payment', width: 600, height: 720 }],
  ['https://notstripe.com/', '', { open: 'browser' }],
  ['https://stripe.com.evil.example/', '', { open: 'browser' }],
  ['mailto:a@example.com', '', { open: 'nothing' }],
  ['file:///etc/passwd', '', { open: 'nothing' }],
  ['no address', '', { open: 'nothing' }],
  ['http://localhost:51733/projects?new=1#x', '', { open: 'page', path: '/projects?new=1#x' }],
  ['http://localhost:3000/', '', { open: 'browser' }],
])('a page that opens %s gets %s', (url, features, rule) => {
  expect(windowOpenRule(url, features, 'http://localhost:51733')).toEqual(rule);
});

// The last address is an array: `URL.canParse` would turn it into its text and accept it, so only
// the `typeof` check refuses it.
test.each([
  ['https://example.com', true],
  ['mailto:a@example.com', true],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['ms-settings:privacy', false],
  [['https://example.com'], false],
])('the system is asked to open %s: %s', (address, allowed) => {
  expect(isExternalAddress(address)).toBe(allowed);
});

test('only paths of the app are routes', () => {
  expect(['/projects', '/'].every(isAppRoute)).toBe(true);
  // URL parsers read a backslash after the first slash as another slash, so what follows would
  // become a host.
  expect(['//evil.example', '/\\evil.example', 'https://x', undefined].some(isAppRoute)).toBe(false);
});

test('developer tools exist only where the app is being developed', () => {
  expect(areDeveloperToolsEnabled(false, 'development')).toBe(true);
  expect(areDeveloperToolsEnabled(true, 'development')).toBe(false);
  expect(areDeveloperToolsEnabled(false, 'production')).toBe(false);
});

test('without developer tools their items are gone at every level, and the given menu is left alone', () => {
  const menu: MenuItemConstructorOptions[] = [
    {
      label: 'View',
      submenu: [
        { label: 'Reload', accelerator: 'CmdOrCtrl+R' },
        { label: 'Toggle Developer Tools', accelerator: 'CmdOrCtrl+Shift+I' },
        { role: 'toggleDevTools', accelerator: 'F12' },
      ],
    },
    { role: 'windowMenu' },
  ];
  // Copied before the call: compared with itself, a menu changed in place would still look equal.
  const before = structuredClone(menu);
  expect(removeDeveloperToolsMenuItems(menu)).toEqual([
    { label: 'View', submenu: [{ label: 'Reload', accelerator: 'CmdOrCtrl+R' }] },
    { role: 'windowMenu' },
  ]);
  expect(menu).toEqual(before);

  const own = applicationMenu({
    platform: 'darwin',
    developerTools: false,
    openDaemonMonitor: () => {},
    openContact: () => {},
    openSettings: () => {},
  });
  expect(JSON.stringify(own)).not.toMatch(/devtools/i);
});
