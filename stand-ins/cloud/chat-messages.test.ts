/*
 * Passes one sample body per row through `chatMessageTexts` and compares the whole list it
 * returns, order included.
 */
import { expect, test } from 'vitest';
import { chatMessageTexts } from './chat-messages';

// The spaces in the first row show trimming; a picture without a caption and an empty `events`
// both give an empty list.
test.each([
  ['Telegram', { message: { text: ' The lift is stuck ' } }, ['The lift is stuck']],
  ['Telegram with a picture', { message: { photo: [{}], caption: 'Water!' } }, ['Water!']],
  ['Telegram with a picture alone', { message: { photo: [{}] } }, []],
  [
    'LINE',
    { events: [{ message: { text: 'Hello' } }, { message: { text: 'Hot water?' } }] },
    ['Hello', 'Hot water?'],
  ],
  ['LINE asking whether anybody is there', { events: [] }, []],
  ['Slack', { event: { text: 'Done?' } }, ['Done?']],
  ['Discord', { data: { options: [{ value: 'Done?' }] } }, ['Done?']],
])('what %s sends is read', (_, body, texts) => {
  expect(chatMessageTexts(body)).toEqual(texts);
});
