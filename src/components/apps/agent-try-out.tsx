'use client';

import { ArrowUp, Bot, History, Play, Wrench } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { AgentChatReply, AgentLook, AgentTarget, ChannelReply, Replay } from '@/common/apps/agent-reply';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { isRecord, parseJson, textOf } from '@/common/daemon/json.pure';
import { to } from '@/common/daemon/routes';
import { channelLabel, starterPrompts, toolLabel } from '@/src/components/agents/agent-shape-labels.pure';
import { MarkdownView } from '@/src/components/common/markdown-view';
import {
  Button,
  Chip,
  cn,
  EmptyState,
  ErrorNote,
  Form,
  IconButton,
  Input,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuTrigger,
  Select,
  Spinner,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** The agent's own channel, on which only its owner writes. */
const DIRECT = 'eve';

/**
 * One message and what came back. It is added without an answer and completed later, so a missing
 * `answer` is what marks it as pending, both for its spinner and for `thinking`.
 */
interface Exchange {
  /**
   * Its position in the talk, and the React key.
   */
  id: number;
  /** Where it was said, unless directly. */
  channel?: string;
  text: string;
  /** Not there while the agent thinks. */
  answer?: Answer;
}

/**
 * The common form for replies from the agent itself, from simulated channels and from saved
 * messages, so that `AnswerBubble` needn't know where one came from.
 */
interface Answer {
  /**
   * When set, it is all that is shown; text, tools, facts and caveats are passed over.
   */
  error?: string;
  text?: string;
  /** How it is shown: code is a message that no person would read, such as JSON. Plain when absent. */
  form?: 'markdown' | 'code';
  /** Facts in a line below it. */
  facts?: string[];
  /**
   * Raw tool names; they become labels only when drawn.
   */
  tools?: string[];
  caveats?: string[];
}

/**
 * Gives a message only when health is expressly not ok. A look that hasn't arrived or has failed
 * gives undefined, so no lack is claimed without knowing.
 */
const lackIn = (look: AgentLook | null | undefined) =>
  look?.health.ok === false ? look.health.message : undefined;

/** What answered isn't the agent; nothing when nobody answered at all. */
const wrongAnswerIn = (look: AgentLook | null | undefined) =>
  look?.health.status ? lackIn(look) : undefined;

/** What a person would read of an answer, in whichever of the services' forms it comes. */
function wordsIn(value: unknown): string | undefined {
  // Takes the first element that yields any words and drops the rest, so a reply of several
  // messages shows just one of them.
  if (Array.isArray(value)) return value.map(wordsIn).find(Boolean);
  // A bare string doesn't count as words, as it could be an id or a type. Only what stands under
  // `text` or `reply` does, so {"status":"ok"} yields nothing.
  if (!isRecord(value)) return undefined;
  // Looks at its own `text`, then `reply`, then goes deeper in the order of the fields. In
  // {"blocks":[{"type":"section","text":"Hi"}]} the outer object has neither, so the search enters
  // the array, and its first element gives "Hi".
  return textOf(value.text) ?? textOf(value.reply) ?? wordsIn(Object.values(value));
}

/**
 * Chooses between three cases: words found inside JSON are shown alone; a body that isn't a JSON
 * object or array is shown as it is; an object or array without words is shown whole, indented, as
 * code. So {"ok":true} appears as code, and the body 42 as plain text.
 */
function readable(body: string): Pick<Answer, 'text' | 'form'> {
  const value = parseJson(body);
  const words = wordsIn(value);
  if (words || typeof value !== 'object' || !value) return { text: words ?? body };
  return { text: JSON.stringify(value, null, 2), form: 'code' };
}

/**
 * For messages through a simulated channel and for saved ones, which share a reply form. A status
 * of 200 after 340 ms with an unchanged comparison gives "Answered with 200 · 340 ms · As
 * expected". Without a status or a comparison, that part is left out.
 */
const answerOf = ({ ok, status, durationMs, body, error, caveats, diff }: ChannelReply): Answer => ({
  ...(ok ? readable(body) : { error: error || 'The agent didn’t answer.' }),
  facts: [
    ...(status === null ? [] : [`Answered with ${status}`]),
    `${durationMs} ms`,
    ...(diff ? [diff.changed ? `Expected: ${diff.expected}` : 'As expected'] : []),
  ],
  caveats,
});

/**
 * Prefers the agent's written reply, shown as markdown. If it succeeded without one, the raw body
 * goes through `readable`, with an empty string for a missing body, which leaves the bubble to say
 * that there were no words.
 */
const directAnswerOf = ({
  ok,
  reply,
  raw,
  error,
  activity,
  where,
}: AgentChatReply & Pick<AgentTarget, 'where'>): Answer => ({
  ...(ok
    ? reply
      ? { text: reply, form: 'markdown' }
      : readable(raw ?? '')
    : { error: error || 'It didn’t answer.' }),
  tools: activity?.map((tool) => tool.name),
  // The copy on this computer comes first, also while one looks at the published one.
  facts: [where === 'local' ? 'Answered on this computer' : 'Answered where it is published'],
});

/** An agent app as it runs: its owner writes to it, directly or as a customer of a chat service would. */
export function AgentTryOut({
  appId,
  name,
  stopped,
}: {
  appId: string;
  name: string;
  /** It ran and doesn't now: why, if it wasn't its owner's doing, and the way back. */
  stopped?: { why: string | null; isStarting: boolean; onRun: () => void };
}) {
  const call = useQuarnAction();
  const { data: simulated } = useQuarnFetch(to('/apps/:appId/channel-sim', { appId }));
  const { data: shape } = useQuarnFetch(to('/apps/:appId/agent-shape', { appId }));
  const { data: saved } = useQuarnFetch(to('/apps/:appId/replays', { appId }));
  const query = { webAppId: appId };
  // The path is false while the app is stopped: there is nothing to check then, and the button to
  // run it is shown instead.
  const { data: found } = useQuarnFetch(!stopped && '/agent-chat/health', { query });
  const lack = lackIn(found);
  // Either `DIRECT` or the id of a simulated channel. It decides which endpoint `send` uses and
  // what the placeholder says.
  const [channel, setChannel] = useState(DIRECT);
  const [text, setText] = useState('');
  const [talk, setTalk] = useState<Exchange[]>([]);
  const end = useRef<HTMLLIElement>(null);
  const replays = saved?.replays ?? [];
  // True from the moment a message is added until its answer is in. It blocks both sending and
  // repeating, which keeps the talk to one open question at a time.
  const thinking = talk.some(({ answer }) => !answer);
  // The effect depends on this boolean and on the reason, not on the `stopped` object. A parent
  // that builds that object anew on each render would otherwise cause a scroll every time.
  const hasStopped = Boolean(stopped);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new stands at the end
  useEffect(() => {
    // Newer browsers answer with a promise, which is nothing to return here.
    void end.current?.scrollIntoView({ block: 'nearest' });
  }, [talk, hasStopped, stopped?.why]);

  // Shows the message at once, waits, then fills in the answer. `ask` has to resolve for failures
  // too, with an `error` in the answer: if it rejected, the entry would stay pending and
  // `thinking` would block every further message.
  const exchange = async (said: Omit<Exchange, 'id'>, ask: () => Promise<Answer>) => {
    // With two entries in the talk the next id is 2. This stays unique because entries are never
    // removed and a new exchange begins only when none is open.
    const id = talk.length;
    setTalk((before) => [...before, { id, ...said }]);
    const answer = await ask();
    // Works on the talk as it is when the answer arrives, not as it was when the question was
    // asked, and changes only the entry with this id.
    setTalk((before) => before.map((one) => (one.id === id ? { ...one, answer } : one)));
  };
  // Turns a failed request into an answer with an error. `read` sees only replies that arrived;
  // whether the agent itself did well is a second `ok` inside them, which the two readers check.
  const answered = async <T,>(asked: Promise<ApiFetchResult<T>>, read: (reply: T) => Answer) => {
    const reply = await asked;
    return reply.ok ? read(reply.data) : { error: reply.error.message || 'The agent didn’t answer.' };
  };
  /** An app without an agent answers, too, but with a mere number. */
  const explained = async (asked: Promise<Answer>): Promise<Answer> => {
    // Checks health only after an error, so a good answer costs no second request. The health
    // message replaces the error only if something responded with a status and was found not to be
    // the agent; otherwise the first error stands.
    const answer = await asked;
    const wrong = answer.error && wrongAnswerIn((await call({ path: '/agent-chat/health', query })).data);
    return wrong ? { error: wrong } : answer;
  };
  const send = () => {
    const message = text.trim();
    // The same three conditions that disable the Send button, checked here as well so that the
    // rule holds however the form is submitted.
    if (!message || thinking || stopped) return;
    // Emptied before the answer comes, so the next message can be typed meanwhile, though not
    // sent.
    setText('');
    if (channel === DIRECT) {
      void exchange({ text: message }, () =>
        explained(
          answered(
            call({ path: '/agent-chat', method: 'POST', body: { webAppId: appId, message } }),
            directAnswerOf,
          ),
        ),
      );
    } else {
      // Simulated channels skip the health check in `explained`; their errors are shown as they
      // come.
      const path = to('/apps/:appId/channel-sim/:channel', { appId, channel });
      void exchange({ text: message, channel: channelLabel(channel) }, () =>
        answered(call({ path, method: 'POST', body: { text: message } }), answerOf),
      );
    }
  };
  // Only the id is sent, since the message itself is stored on the other side. The talk shows its
  // note, or the id when there is none, and the channel it was saved from, whatever is selected
  // now. The menu disables its entries while an answer is pending, so there is no check here.
  const repeat = ({ id, channelId, note }: Replay) => {
    const path = to('/apps/:appId/replays/:replayId', { appId, replayId: id });
    return exchange({ text: note || id, channel: channelLabel(channelId) }, () =>
      answered(call({ path, method: 'POST' }), answerOf),
    );
  };

  return (
    <section aria-label={`Try ${name}`} className="flex h-full min-h-0 flex-col">
      <ol className="mx-auto w-full max-w-2xl flex-1 space-y-4 overflow-y-auto px-4 py-4">
        {talk.length === 0 ? (
          <li>
            <EmptyState icon={<Bot />} title={`Say something to ${name}`} className="py-6">
              As yourself, or as a customer on one of its channels. Nothing reaches anybody else.
            </EmptyState>
            <p className="flex flex-wrap justify-center gap-2">
              {shape
                ? starterPrompts(shape).map((question) => (
                    <Button key={question} size="xs" variant="outline" onClick={() => setText(question)}>
                      {question}
                    </Button>
                  ))
                : null}
            </p>
          </li>
        ) : null}
        {talk.map((one) => (
          <li key={one.id} className="space-y-2">
            <div className="ml-auto w-fit max-w-[80%] rounded-xl bg-primary-soft px-3 py-2 text-sm">
              {one.channel ? <p className="text-2xs text-muted-foreground">On {one.channel}</p> : null}
              <p className="whitespace-pre-wrap break-words">{one.text}</p>
            </div>
            {one.answer ? <AnswerBubble answer={one.answer} /> : <Spinner label="Thinking…" />}
          </li>
        ))}
        {stopped ? (
          <li className="flex flex-col items-start gap-2">
            {stopped.why ? <ErrorNote className="whitespace-pre-wrap" reason={stopped.why} /> : null}
            <Button
              size="sm"
              className="max-w-full"
              onClick={stopped.onRun}
              loading={stopped.isStarting}
              icon={<Play aria-hidden="true" />}
            >
              <span className="truncate">Run {name}</span>
            </Button>
          </li>
        ) : lack && talk.length === 0 ? (
          <li>
            <ErrorNote reason={lack} />
          </li>
        ) : null}
        <li ref={end} aria-hidden="true" />
      </ol>
      <Form className="mx-auto flex w-full max-w-2xl shrink-0 items-center gap-2 px-4 pb-3" onSubmit={send}>
        <Select
          aria-label="Write on"
          className="w-36 shrink-0"
          value={channel}
          onChange={setChannel}
          options={[
            { value: DIRECT, label: 'Directly' },
            ...(simulated?.channels ?? [])
              .filter((id) => id !== DIRECT)
              .map((id) => ({ value: id, label: `On ${channelLabel(id)}` })),
          ]}
        />
        <Input
          aria-label="Message"
          placeholder={channel === DIRECT ? 'Ask it something' : 'What should the customer say?'}
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        {replays.length > 0 ? (
          <Menu>
            <MenuTrigger asChild>
              <IconButton size="sm" label="Saved messages">
                <History aria-hidden="true" />
              </IconButton>
            </MenuTrigger>
            <MenuContent align="end">
              <MenuLabel>Send a saved message again</MenuLabel>
              {replays.map((replay) => (
                <MenuItem key={replay.id} disabled={thinking} onSelect={() => repeat(replay)}>
                  {replay.note || replay.id}
                </MenuItem>
              ))}
            </MenuContent>
          </Menu>
        ) : null}
        <IconButton
          type="submit"
          size="sm"
          variant="default"
          label="Send"
          disabled={!text.trim() || thinking || Boolean(stopped)}
        >
          <ArrowUp aria-hidden="true" />
        </IconButton>
      </Form>
    </section>
  );
}

/**
 * An error stands alone. Otherwise the order is tools, text, facts, caveats. The lists default to
 * empty, so an answer may leave them out, and missing text becomes a sentence instead of an empty
 * bubble.
 */
function AnswerBubble({
  answer: { error, text, form, facts = [], tools = [], caveats = [] },
}: {
  answer: Answer;
}) {
  if (error) return <ErrorNote reason={error} />;
  return (
    <div className="max-w-[90%] space-y-1.5">
      {tools.length > 0 ? (
        <p className="flex flex-wrap gap-1.5">
          {tools.map((tool) => (
            <Chip key={tool} icon={<Wrench aria-hidden="true" />}>
              {toolLabel(tool)}
            </Chip>
          ))}
        </p>
      ) : null}
      {text && form === 'markdown' ? (
        <MarkdownView compact isAssistantContent content={text} className={BUBBLE} />
      ) : (
        <p className={cn(BUBBLE, 'whitespace-pre-wrap break-words', form === 'code' && 'font-mono text-xs')}>
          {text || 'It answered without words.'}
        </p>
      )}
      {facts.length > 0 ? <p className="text-faint text-xs">{facts.join(' · ')}</p> : null}
      {caveats.map((caveat) => (
        <p key={caveat} className="text-muted-foreground text-xs">
          {caveat}
        </p>
      ))}
    </div>
  );
}

/**
 * Shared by the markdown and the plain form so that both look alike. It may stand below its use
 * because it is read only when a bubble renders, after the module has been evaluated.
 */
const BUBBLE = 'w-fit max-w-full overflow-x-auto rounded-xl bg-muted px-3 py-2 text-sm';
