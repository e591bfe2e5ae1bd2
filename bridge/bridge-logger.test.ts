/*
 * Runs the activity log against real files in temporary folders: entries are logged, `flush` is
 * awaited, and only then is the disk read, directly or through a second logger. Without that wait
 * the save could still be running.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { BridgeLogger } from './bridge-logger';

const entry = (id: number, timestamp = Date.now()): BridgeActivityEntry => ({
  id,
  timestamp,
  capability: 'system',
  method: 'getSystemInfo',
  params: {},
  result: 'success',
  executionTimeMs: 1,
});

test('keeps the newest thousand entries across restarts', async () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'bridge-log-')), 'not', 'there', 'yet');
  const logPath = join(folder, 'log.json');
  const logger = new BridgeLogger(logPath);
  const yesterday = new Date().setHours(0, 0, 0, 0) - 1;
  // Ids 0 to 1000 make 1001 entries, so id 0 falls out. Of the rest, 1 to 599 carry the last
  // millisecond before local midnight and 600 to 1000 the present time, which leaves 401 for
  // today.
  for (let id = 0; id <= 1000; id += 1) logger.log(entry(id, id < 600 ? yesterday : undefined));
  await logger.flush();

  const next = new BridgeLogger(logPath);
  expect(next.getTodayCount()).toBe(401);
  expect(next.getEntries()).toHaveLength(1000);
  expect(next.getEntries(2).map(({ id }) => id)).toEqual([999, 1000]);
  next.clear();
  await next.flush();
  expect(JSON.parse(readFileSync(logPath, 'utf8'))).toEqual([]);
});

test('an unreadable log is set aside, not destroyed', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const folder = mkdtempSync(join(tmpdir(), 'bridge-log-'));
  writeFileSync(join(folder, 'log.json'), '{"entries": 1}');
  const logger = new BridgeLogger(join(folder, 'log.json'));
  logger.log(entry(1));
  await logger.flush();
  // The plain name sorts before the one with `.unreadable-` added, so `current` is the new log.
  const [current, aside] = readdirSync(folder).sort();
  expect(JSON.parse(readFileSync(join(folder, current!), 'utf8'))).toHaveLength(1);
  expect(readFileSync(join(folder, aside!), 'utf8')).toBe('{"entries": 1}');
});
