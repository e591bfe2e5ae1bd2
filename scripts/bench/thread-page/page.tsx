/*
 * Draws one task thread from a made-up conversation, whose length, theme and first shown message
 * come from the query of the address. `talk` is built once on load, and the state of `Page` holds
 * where the messages start and which steps there are. Each render hangs `addStep` and
 * `loadEarlier` on `window`, so that a script outside React can change that state.
 */
import '@fontsource-variable/inter/opsz.css';
import '@fontsource-variable/jetbrains-mono/wght.css';
import { useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { TaskThread } from '@/src/components/conversation/thread/task-thread';
import { longTalk, makeStep } from './sample';

declare global {
  interface Window {
    addStep: () => void;
    loadEarlier: () => Promise<void>;
  }
}

const query = new URLSearchParams(location.search);
document.documentElement.dataset.theme = query.get('theme') ?? 'light';
const talk = longTalk(Number(query.get('messages') ?? 40));

function Page() {
  const [from, setFrom] = useState(Number(query.get('from') ?? 0));
  const [steps, setSteps] = useState(talk.steps);
  const messages = useMemo(() => talk.messages.slice(from), [from]);
  // `flushSync` draws the step before `addStep` returns. Of 40 messages with 160 steps, the next
  // is `new160` at second 2160, after the last answer at 1990.
  window.addStep = () =>
    flushSync(() =>
      setSteps((known) => [
        ...known,
        makeStep(`new${known.length}`, talk.messages.length * 50 + known.length),
      ]),
    );
  window.loadEarlier = async () => setFrom((known) => Math.max(0, known - 100));
  return (
    <div style={{ display: 'flex', height: '100dvh' }}>
      <TaskThread
        messages={messages}
        steps={steps}
        viewer={{ name: 'Ada Lovelace' }}
        running={query.has('running')}
        earlier={{ hasMore: from > 0, onLoad: window.loadEarlier }}
      />
    </div>
  );
}

createRoot(document.getElementById('page')!).render(<Page />);
