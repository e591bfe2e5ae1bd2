import type { PatternTest } from './form-rules.pure';

const LONGEST_MS = 3_000;
const SOURCE = 'onmessage = ({ data: [pattern, text] }) => postMessage(new RegExp(pattern).test(text))';

/** Whether a text fits an agent's pattern. Some patterns never come to an end: they may not stop the page. */
export const testPattern: PatternTest = (pattern, text) => {
  const address = URL.createObjectURL(new Blob([SOURCE], { type: 'text/javascript' }));
  const worker = new Worker(address);
  return new Promise<boolean>((done, fail) => {
    worker.onmessage = ({ data }: MessageEvent<boolean>) => done(data);
    worker.onerror = () => fail(new Error('The pattern is broken.'));
    setTimeout(() => fail(new Error('The pattern takes too long.')), LONGEST_MS);
    worker.postMessage([pattern, text]);
  }).finally(() => {
    worker.terminate();
    URL.revokeObjectURL(address);
  });
};
