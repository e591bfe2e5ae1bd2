'use client';

import { ArrowUp, ArrowUpRight, Square } from 'lucide-react';
import { type Dispatch, type SetStateAction, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { agentTextInBrief, readAgentText } from '@/common/cards/agent-text.pure';
import { wordsOfMessage } from '@/common/mentions/selection-context.pure';
import type { AskReply, ConversationMessage } from '@/common/records/conversation';
import { roleLabel } from '@/common/tasks/roles.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { useChannel } from '@/src/components/channel/use-channel';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import { channelHref, fallbackChannel } from '@/src/components/common/page-links.pure';
import { AtWorkElsewhere, WaitingMessages } from '@/src/components/composer/composer-notices';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { questionFromAsk } from '@/src/components/conversation/questions/ask-questions.pure';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import { MessageText } from '@/src/components/conversation/thread/message-text';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import {
  Button,
  cn,
  EmptyState,
  ErrorNote,
  Form,
  IconButton,
  Select,
  Spinner,
  Textarea,
} from '@/src/components/kit';
import { TryAgainOffer } from '@/src/components/tasks/try-again';

/**
 * The text belongs to the caller, so it outlives the Channel below, which is mounted anew for each
 * channel, and goes along when another channel is picked. The setter has to accept an updater
 * function, because putting a failed message back builds on the latest text.
 */
interface Draft {
  draft: string;
  onDraft: Dispatch<SetStateAction<string>>;
}

/** The project's channels, to read along and to say something to the team. */
export function DeckChatView({
  projectId,
  navigate,
  ...draft
}: Draft & { projectId: string | null; navigate: (href: string) => void }) {
  const { channels, error, loading, reload } = useProjectChannels(projectId);
  // Null until somebody picks a channel. Only the id is kept, so the channel's name comes fresh
  // from the list on each render.
  const [chosen, setChosen] = useState<string | null>(null);
  // A chosen id that is no longer in the list also ends in the fallback, so a channel that
  // disappears doesn't leave the view empty.
  const channel = channels.find(({ id }) => id === chosen) ?? fallbackChannel(channels);
  // With a channel at hand an error is passed over here, and the conversation stays on screen.
  if (error && !channel) return <ErrorNote reason={error} onRetry={reload} />;
  if (loading) return <Spinner label="Reading your channels…" />;
  // Stands after the error and loading checks, so the empty state isn't shown too early. It also
  // guarantees the project id that the links and Channel need below.
  if (!projectId || !channel) {
    return <EmptyState title="No channels yet">Open a project in Brimlet to talk with its team.</EmptyState>;
  }
  return (
    <div className="flex flex-1 flex-col">
      <header className="mb-3 flex items-center gap-2">
        <Select
          aria-label="Channel"
          className="w-56"
          value={channel.id}
          onChange={setChosen}
          options={channels.map(({ id, name }) => ({ value: id, label: `# ${name}` }))}
        />
        <span className="flex-1" />
        <Button size="sm" variant="ghost" onClick={() => navigate(channelHref(projectId, channel.id))}>
          Open in Brimlet <ArrowUpRight aria-hidden="true" />
        </Button>
      </header>
      {/* What lies on this computer is looked at in the app. */}
      <LinkedFiles value={() => navigate(channelHref(projectId, channel.id))}>
        <Channel
          key={channel.id}
          projectId={projectId}
          channelId={channel.id}
          name={channel.name}
          {...draft}
        />
      </LinkedFiles>
    </div>
  );
}

/**
 * Limits what is rendered, not what is loaded: of 45 messages, the 16th to the 45th are shown.
 */
const MOST_MESSAGES = 30;

/**
 * Reads one channel and sends to it. Text from the field goes through submit to say, which offers
 * it to an open question first and sends it as a message otherwise; a click on a choice enters say
 * directly with its reply. The parent keys this by channel id, so refs, effects and hook state
 * start over on a switch.
 */
function Channel({
  projectId,
  channelId,
  name,
  draft,
  onDraft,
}: Draft & { projectId: string; channelId: string; name: string }) {
  const channel = useChannel(projectId, channelId);
  const { messages, steps, loading, error, reload, running, send, stop, askAgain } = channel;
  const waiting = useWaitingMessages({ channelId });
  const end = useRef<HTMLDivElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  const shown = messages.slice(-MOST_MESSAGES);
  // Undefined in an empty channel. It drives the scrolling and also marks the one message whose
  // questions can be answered by a click.
  const newest = shown.at(-1)?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new message is looked at
  useEffect(() => {
    // Runs on mount and when the last id changes; a message that grows under the same id doesn't
    // scroll again. The scroll margin on the end marker keeps the last message clear of the sticky
    // form.
    end.current?.scrollIntoView({ block: 'end' });
  }, [newest]);
  // Takes the focus once per mount, hence also after a switch of channel, unless the focus lies
  // within a tab list. Without that test, arrowing through the tabs would end in the text field.
  // preventScroll leaves the position to the effect above.
  useEffect(() => {
    // Whoever walks through the views by keyboard goes on walking.
    if (!document.activeElement?.closest('[role=tablist]')) field.current?.focus({ preventScroll: true });
  }, []);

  /** What was written meanwhile stays, below. */
  const putBack = (text: string) => onDraft((written) => [text, written].filter(Boolean).join('\n'));
  // Catches its own failures, so callers can drop the promise.
  const say = async (text: string, replies?: AskReply[]) => {
    try {
      const message = { text, mentions: [] };
      // A true result from onAnswer means that the question took the text, and sending it too
      // would say it twice. Given replies already name their ask and skip this. The question is
      // declared further down, which works because say runs only after the render has set it.
      if (!replies && (await question?.onAnswer(message))) return;
      await send(message, replies);
    } catch (thrown) {
      // The field was emptied before sending, so a failure has to bring the text back. If “Hello”
      // fails while “more” is being typed, the field holds “Hello” and “more” on two lines. The
      // label of a clicked choice lands in the field in the same way.
      putBack(text);
      toast.error(messageOf(thrown));
    }
  };
  // Tied to say in both directions: the hook gets say as its way to send, and say asks the
  // question returned here whether it takes the text.
  const { question } = useAsks({ place: { channelId }, live: running, steps, projectId, onSend: say });
  const submit = () => {
    const text = draft.trim();
    // The disabled send button doesn't cover Enter, which calls submit directly, so blank text is
    // stopped here as well.
    if (!text) return;
    // Emptied before the send and not after it, so that what is typed while the message is under
    // way isn't wiped.
    onDraft('');
    void say(text);
  };
  return (
    <>
      <div role="log" aria-label={`# ${name}`} className="flex-1 space-y-3 pb-3">
        {error && shown.length === 0 ? <ErrorNote reason={error} onRetry={reload} /> : null}
        {loading && shown.length === 0 ? <Spinner label="Reading the channel…" /> : null}
        {!loading && !error && shown.length === 0 ? (
          <EmptyState title={`This is # ${name}`}>
            Say what you need. The project’s manager answers.
          </EmptyState>
        ) : null}
        {shown.map((message) => (
          <DeckMessageBubble
            key={message.id}
            message={message}
            onAnswer={
              message.id === newest && !running
                ? (text, askId) => void say(text, [{ sourceMessageId: message.id, askId, text }])
                : undefined
            }
          />
        ))}
        {running ? (
          <Spinner label={question ? 'Waiting for your answer…' : 'Your team is answering…'} />
        ) : null}
        {askAgain ? <TryAgainOffer onTry={askAgain} /> : null}
        <div ref={end} className="scroll-mb-24" />
      </div>
      <Form onSubmit={submit} className="-mx-4 -mb-4 sticky bottom-0 border-t bg-raised px-4 py-3">
        <AtWorkElsewhere how={channel.elsewhere} steps={steps} />
        <WaitingMessages messages={waiting} onTakeBack={putBack} textOnly />
        {question ? (
          <p className="truncate pb-1.5 text-muted-foreground text-xs">Enter answers “{question.text}”</p>
        ) : null}
        <div className="flex items-end gap-2">
          <Textarea
            ref={field}
            rows={1}
            aria-label="Message"
            placeholder={question ? 'Your answer' : `Write to your team in #${name}`}
            className="max-h-32 min-h-8"
            value={draft}
            onChange={({ target }) => onDraft(target.value)}
            onKeyDown={(event) => {
              // Shift+Enter stays a line break, and an Enter that confirms a word in an input
              // method must not send a half-written message.
              if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
              // Keeps the Enter from also adding a line break to the field that submit has just
              // emptied.
              event.preventDefault();
              submit();
            }}
          />
          {running ? (
            <IconButton size="sm" className="border-border" label="Stop" onClick={() => void stop()}>
              <Square className="size-3 fill-current" />
            </IconButton>
          ) : null}
          <IconButton size="sm" variant="default" type="submit" label="Send" disabled={!draft.trim()}>
            <ArrowUp />
          </IconButton>
        </div>
      </Form>
    </>
  );
}

/** One message; what only makes sense as a card of the conversation is left to the main window. */
function DeckMessageBubble({
  message,
  onAnswer,
}: {
  message: ConversationMessage;
  /** Only while its questions are open. */
  onAnswer?: (text: string, askId: string) => void;
}) {
  const { role, content, agent_role } = message;
  const byUser = role === 'user';
  // Only what agents write is read for questions; a user's text that happens to look like one
  // stays plain text.
  const asks = byUser ? [] : readAgentText(content).asks;
  // With questions, just the surrounding words are taken, as the questions are drawn on their own
  // below and would otherwise appear twice. An agent's message without any is shown in its brief
  // form.
  const text = byUser
    ? wordsOfMessage(content)
    : asks.length > 0
      ? readAgentText(content).words
      : agentTextInBrief(content);
  // A message that is nothing but a question still gets its bubble; one left with neither words
  // nor questions would be an empty box and is skipped.
  if (!text.trim() && asks.length === 0) return null;
  return (
    <div className={cn('flex flex-col', byUser ? 'items-end' : 'items-start')}>
      {!byUser && agent_role ? (
        <span className="mb-0.5 px-1 text-faint text-xs">{roleLabel(agent_role)}</span>
      ) : null}
      <div
        className={cn(
          'max-w-[86%] rounded-lg px-3 py-2',
          byUser ? 'whitespace-pre-wrap bg-primary-soft' : 'bg-muted',
        )}
      >
        {byUser ? text : text ? <MessageText compact content={text} /> : null}
        {asks.map((ask) => (
          <DeckAsk key={ask.id} ask={ask} onAnswer={onAnswer} />
        ))}
      </div>
    </div>
  );
}

/** A question within a message. One that takes more than words is answered in the main window. */
function DeckAsk({ ask, onAnswer }: { ask: AgentAsk; onAnswer?: (text: string, askId: string) => void }) {
  // Without onAnswer the question stays readable, but choices and hint are gone. A click passes on
  // the label and not the value, so the reply reads like the words on the button.
  const { prompt, description, choices, secret, note } = questionFromAsk(ask);
  return (
    <div className="mt-2 space-y-1.5 border-warning border-l-2 pl-2.5 first:mt-0">
      <p className="font-medium">{prompt}</p>
      {description ? <p className="text-muted-foreground">{description}</p> : null}
      {onAnswer && choices.length > 0 ? (
        <div className="flex flex-wrap gap-1.5">
          {choices.map(({ value, label }) => (
            <Button key={value} size="xs" variant="outline" onClick={() => onAnswer(label, ask.id)}>
              {label}
            </Button>
          ))}
        </div>
      ) : null}
      {onAnswer && (secret || note) ? (
        <p className="text-faint text-xs">Open the channel in Brimlet to answer this.</p>
      ) : null}
    </div>
  );
}
