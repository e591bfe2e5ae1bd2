/*
 * Reads written questions from a made-up cloud and checks that a request left without its answer
 * is listed only while its app is.
 */
import { expect, test } from 'vitest';
import type { AppRecord } from '@/common/records/app';
import { answeringCloud } from '@/test/answering-cloud';
import { readWrittenQuestions, unansweredNow } from './written-questions';

test('a request that broke off waits for its owner until its app is deleted', async () => {
  // Must be recent: a broken-off request older than three days is dropped from the list.
  const at = new Date().toISOString();
  const talk = { id: 'talk', web_app_id: 'stars', updated_at: at, last_message_at: at };
  const messages = [
    { id: '1', role: 'user', content: 'Show the stars', created_at: at },
    { id: '2', role: 'system', content: 'It broke off.', message_type: 'status', created_at: at },
  ];
  const cloud = answeringCloud(({ path }) => {
    // AI tasks get an empty list, so only the app's talk can yield a question.
    const data = path === '/conversations' ? [talk] : path.endsWith('/messages') ? messages : [];
    return { ok: true, status: 200, data };
  });
  const waiting = async (apps: string[]) => {
    const listed = { channels: [], apps: apps.map((id) => ({ id }) as AppRecord) };
    return unansweredNow(await readWrittenQuestions(cloud, 'p', listed, {})).map(({ title }) => title);
  };
  expect(await waiting(['shop', 'stars'])).toEqual(['Show the stars']);
  // The cloud still returns the talk, but only talks of listed apps are looked up.
  expect(await waiting(['shop'])).toEqual([]);
});
