/*
 * Feeds netstat output in German to listenersIn: the state word changes with the language and may
 * arrive garbled, so rows count by their remote port 0.
 */
import { expect, test } from 'vitest';
import { listenersIn } from './port-listeners';

test('finds who holds a port on a Windows of any language', () => {
  const netstat = `
Aktive Verbindungen

  Proto  Lokale Adresse         Remoteadresse          Status           PID
  TCP    0.0.0.0:3000           0.0.0.0:0              ABH\uFFFDREN         4711
  TCP    127.0.0.1:3000         127.0.0.1:53001        HERGESTELLT      4711
  TCP    127.0.0.1:53001        127.0.0.1:3000         HERGESTELLT      99
  TCP    0.0.0.0:30001          0.0.0.0:0              ABH\uFFFDREN         5
  TCP    [::]:3000              [::]:0                 ABH\uFFFDREN         4712
  UDP    0.0.0.0:3000           *:*                                     6
`.replaceAll('\n', '\r\n');
  // Port 30001 is parsed but filtered out; the UDP row never matches.
  expect(listenersIn(netstat, 3000)).toEqual([4711, 4712]);
});
