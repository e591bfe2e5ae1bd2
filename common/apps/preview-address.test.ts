import { expect, test } from 'vitest';
import { framedAddress, ownOrigin, unframedAddress } from './preview-address.pure';

test.each([
  ['http://localhost:4100/shop?x=1', 'http://app-a1b2.localhost:4100/shop?x=1'],
  ['http://127.0.0.1:4100', 'http://app-a1b2.localhost:4100/'],
  ['https://shop.example.com/', 'https://shop.example.com/'],
])('%s is framed as %s', (address, framed) => {
  expect(framedAddress(address, 'A1-b2')).toBe(framed);
  expect(unframedAddress(framed)).toBe(new URL(address.replace('127.0.0.1', 'localhost')).href);
  // Other servers know it by the name that it has in a browser tab.
  const { protocol, host } = new URL(address);
  expect(ownOrigin(new URL(framed).origin)).toBe(`${protocol}//${host.replace('127.0.0.1', 'localhost')}`);
});
