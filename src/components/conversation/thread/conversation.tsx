'use client';

import { ArrowDown } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type Key,
  type ReactElement,
  type ReactNode,
  type Ref,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { Button, cn, EmptyState, Spinner, useBusy } from '@/src/components/kit';
import { isFocusFree } from '@/src/components/kit/use-return-focus';
import { showWords } from './show-words';
import { useKeptMark } from './use-kept-mark';
import { useMarkedRows } from './use-marked-rows';

interface Log {
  scroller: RefObject<HTMLDivElement | null>;
  atBottom: boolean;
  scrollToBottom: () => void;
  /** The reader moves the view, or has it moved. */
  onReader: () => void;
  /** The reader is led to a place in the log, and stays there whatever comes in. */
  onLed: () => void;
  /** The content grew or shrank: whoever was at the end stays there. */
  onGrowth: () => void;
  /** Older messages were asked for: the rows that come in now stand above what is read. */
  readsBack: RefObject<boolean>;
  /** Resolves once the view stands still and the rows around it have their heights. */
  untilStill: () => Promise<void>;
  /** What comes in now is news. */
  isOpen: boolean;
}

const LogContext = createContext<Log | null>(null);

function useLog(): Log {
  const log = useContext(LogContext);
  if (!log) throw new Error('This part of a conversation must stand inside <Conversation>.');
  return log;
}

/** So close to the end that one reads the newest message. */
const NEAR = 48;
const PRESS_MS = 500;
/** What a talk holds as it opens is read by whoever wants to; it isn't news. */
const OPENING_MS = 1_500;
/** Wheels and fingers go on for a moment; each movement they cause counts as theirs for as long again. */
const READER_MS = 400;
/** So long after the last movement the list draws the rows on both sides of the view, and measures them. */
const STILL_MS = 300;
const UPWARDS = ['ArrowUp', 'PageUp', 'Home', 'Tab', ' '];

/**
 * The scrolling log of a talk. It opens at its end and stays there while new things arrive, until the reader
 * scrolls up to read.
 */
export function TalkLog({
  label = 'Conversation',
  loading = false,
  className,
  children,
}: {
  label?: string;
  /** What was said before is still on its way. */
  loading?: boolean;
  className?: string;
  children: ReactNode;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  const following = useRef(true);
  const opened = useRef(false);
  const pressedAt = useRef(Number.NEGATIVE_INFINITY);
  const movedAt = useRef(Number.NEGATIVE_INFINITY);
  const last = useRef({ top: 0, height: 0 });
  const readsBack = useRef(false);
  const scrolledAt = useRef(Number.NEGATIVE_INFINITY);
  const [atBottom, setAtBottom] = useState(true);
  const [isOpen, setIsOpen] = useState(false);

  useKeptMark(scroller);
  const follow = useCallback((follows: boolean) => {
    following.current = follows;
    setAtBottom(follows);
  }, []);

  const onScroll = useCallback(() => {
    scrolledAt.current = performance.now();
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!;
    const { top, height } = last.current;
    last.current = { top: scrollTop, height: scrollHeight };
    const byReader = performance.now() - movedAt.current < READER_MS;
    if (byReader) movedAt.current = performance.now();
    if (scrollHeight - scrollTop - clientHeight <= NEAR) follow(true);
    // Rows that turn out to have another height also move the view up.
    else if (scrollTop < top && (byReader || scrollHeight === height)) follow(false);
  }, [follow]);
  const untilStill = useCallback(async () => {
    while (performance.now() - scrolledAt.current < STILL_MS) await new Promise(requestAnimationFrame);
  }, []);
  const onReader = useCallback(() => {
    movedAt.current = performance.now();
  }, []);
  /** Whoever is led to a field further up, such as the first one in error, stays there. */
  const onFocus = useCallback(
    ({ target }: { target: Element }) => {
      // Whoever pressed a button that went by that is still where they were.
      if (isFocusFree()) return;
      const log = scroller.current!;
      // React also tells of a dialog that a row has opened over the talk.
      if (!log.contains(target)) return;
      const above = target.getBoundingClientRect().top - log.getBoundingClientRect().top + log.scrollTop;
      if (target !== log && log.scrollHeight - above > log.clientHeight) follow(false);
    },
    [follow],
  );

  const scrollToBottom = useCallback(() => {
    follow(true);
    // Whatever was pressed before, the end is wanted now.
    pressedAt.current = Number.NEGATIVE_INFINITY;
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight, behavior: 'smooth' });
  }, [follow]);

  const onGrowth = useCallback(() => {
    const log = scroller.current;
    if (!log) return;
    const missing = log.scrollHeight - log.scrollTop - log.clientHeight;
    // Room that became free can bring the end into view, without any scrolling.
    if (missing < 1) return follow(true);
    if (!following.current) return;
    // What a reader opens grows below the place that was pressed, and that place stays put.
    if (performance.now() - pressedAt.current < PRESS_MS) return follow(missing <= NEAR);
    // A long talk opens at its end. Only what arrives later is worth a movement, and only a short one.
    const smooth = opened.current && missing < log.clientHeight;
    log.scrollTo({ top: log.scrollHeight, behavior: smooth ? 'smooth' : 'instant' });
  }, [follow]);

  const onLed = useCallback(() => {
    onReader();
    follow(false);
    // Where that is the end, the view may not have moved.
    setTimeout(onGrowth, STILL_MS);
  }, [follow, onGrowth, onReader]);

  useEffect(() => {
    const settled = setTimeout(() => {
      opened.current = true;
    }, 600);
    const log = scroller.current!;
    const resized = new ResizeObserver(onGrowth);
    resized.observe(log);
    // Rows that are measured on the way cut a movement short.
    log.addEventListener('scrollend', onGrowth);
    return () => {
      clearTimeout(settled);
      resized.disconnect();
      log.removeEventListener('scrollend', onGrowth);
    };
  }, [onGrowth]);

  useEffect(() => {
    if (loading) return;
    const timer = setTimeout(setIsOpen, OPENING_MS, true);
    return () => clearTimeout(timer);
  }, [loading]);

  const log = useMemo(
    () => ({ scroller, atBottom, scrollToBottom, onReader, onLed, onGrowth, readsBack, untilStill, isOpen }),
    [atBottom, scrollToBottom, onReader, onLed, onGrowth, untilStill, isOpen],
  );
  return (
    <LogContext value={log}>
      <div className={cn('relative flex min-h-0 flex-1 flex-col', className)}>
        <div
          ref={scroller}
          role="log"
          aria-label={label}
          // Rows also come into view as one scrolls up.
          aria-live={isOpen && atBottom ? undefined : 'off'}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
          tabIndex={0}
          onScroll={onScroll}
          onFocus={onFocus}
          onWheel={onReader}
          onTouchMove={onReader}
          // Its own bar, not what stands in it.
          onPointerDown={({ target, currentTarget }) => target === currentTarget && onReader()}
          onKeyDown={({ key }) => UPWARDS.includes(key) && onReader()}
          onClickCapture={({ target }) => {
            if ((target as Element).closest('[aria-expanded]')) pressedAt.current = performance.now();
          }}
          className="min-h-0 flex-1 overflow-y-auto overflow-x-hidden outline-none [overflow-anchor:none]"
        >
          {children}
        </div>
      </div>
    </LogContext>
  );
}

/** The column that holds the rows. */
export function ConversationContent({
  sent,
  className,
  children,
}: {
  /** What the reader has just sent; they want to see it, and what comes of it. */
  sent?: string;
  className?: string;
  children: ReactNode;
}) {
  const { onGrowth, scrollToBottom } = useLog();
  const column = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (sent) scrollToBottom();
  }, [sent, scrollToBottom]);
  useLayoutEffect(() => {
    const resized = new ResizeObserver(onGrowth);
    resized.observe(column.current!);
    return () => resized.disconnect();
  }, [onGrowth]);
  return (
    <div ref={column} className={cn('relative mx-auto w-full max-w-[52rem] px-6 pb-6', className)}>
      {children}
    </div>
  );
}

export interface ConversationRowsHandle {
  /** To the beginning of a row, or to words in it. */
  scrollToIndex: (index: number, words?: string) => Promise<void>;
  scrollToBottom: () => void;
}

/** So many new rows stay drawn, wherever one scrolls: each that came back would be read aloud again. */
const KEPT_NEWS = 30;

/** Room above the rows; the control for earlier messages stands in it. */
const TOP = 48;

/** The list would hear no press until it stands still. Whoever has just scrolled presses what they see. */
const Rows = ({ ref, style, children }: ComponentProps<'div'>) => (
  <div ref={ref} style={{ ...style, pointerEvents: undefined }}>
    {children}
  </div>
);

/**
 * The rows of a log, of which only those in view are drawn. Rows that are added before the first one don't
 * move what is being read.
 */
export function ConversationRows<T>({
  ref,
  rows,
  keyOf,
  children,
  top,
}: {
  ref?: Ref<ConversationRowsHandle>;
  rows: readonly T[];
  keyOf: (row: T) => Key;
  children: (row: T) => ReactElement;
  top?: ReactNode;
}) {
  const { scroller, scrollToBottom, onLed, readsBack, untilStill, isOpen } = useLog();
  const list = useRef<VirtualizerHandle>(null);
  const shown = useRef<readonly Key[]>([]);
  const keys = rows.map(keyOf);
  const first = list.current?.findItemIndex(list.current.scrollOffset) ?? 0;
  const grewAtTop = growsBefore(shown.current, keys, readsBack.current ? null : first + 1);
  const old = useRef(new Set<Key>());
  const isPast = !isOpen || readsBack.current;
  const news = keys.flatMap((key, index) => (isPast || old.current.has(key) ? [] : index)).slice(-KEPT_NEWS);
  /** Where one pressed last. A dialog that was opened there lasts as long as its row, and the log goes on behind it. */
  const pressed = useRef<Key>(undefined);
  const isMarked = useMarkedRows(scroller, keys);
  const kept = keys.flatMap((key, index) =>
    key === pressed.current || news.includes(index) || isMarked(index) ? index : [],
  );
  useEffect(() => {
    shown.current = keys;
    if (isPast) for (const key of keys) old.current.add(key);
  });

  useImperativeHandle(ref, () => ({
    scrollToIndex: async (index, words) => {
      onLed();
      list.current?.scrollToIndex(index, { align: 'start', offset: -16 });
      if (!words) return;
      await new Promise(requestAnimationFrame);
      await untilStill();
      const row = scroller.current?.querySelector(`[data-row="${CSS.escape(String(keys[index]))}"]`);
      // Above a message can stand the day, or what its task is about.
      if (row) showWords(row.querySelector('[id^="msg-"]') ?? row, words);
    },
    scrollToBottom,
  }));

  return (
    <>
      <div className="flex items-center justify-center" style={{ height: TOP }}>
        {top}
      </div>
      <Virtualizer
        ref={list}
        as={Rows}
        scrollRef={scroller}
        startMargin={TOP}
        shift={grewAtTop}
        bufferSize={800}
        keepMounted={kept}
        data={rows}
      >
        {(row: T, index: number) => (
          <Row
            key={keyOf(row)}
            name={keyOf(row)}
            isBack={isOpen && !news.includes(index)}
            onPress={() => {
              pressed.current = keyOf(row);
            }}
          >
            {children(row)}
          </Row>
        )}
      </Virtualizer>
    </>
  );
}

/**
 * Whether rows came in above what is read, at `latest` or before. Null: older messages were asked for. They can come in behind
 * the first rows, too, because the steps of a plan stand where they began, and make a whole answer of the half that stood first.
 */
function growsBefore(before: readonly Key[], now: readonly Key[], latest: number | null): boolean {
  if (before.length === 0 || now.length <= before.length) return false;
  let same = 0;
  while (same < before.length && before[same] === now[same]) same++;
  if (same === before.length) return false;
  if (latest === null) return true;
  const isInserted = before
    .slice(same)
    .every((key, index) => key === now[now.length - before.length + same + index]);
  return isInserted && same <= latest;
}

/** An older row that comes into view is no news; what is written there from then on is. */
function Row({
  name,
  isBack,
  onPress,
  children,
}: {
  name: Key;
  isBack: boolean;
  onPress: () => void;
  children: ReactNode;
}) {
  const [isSilent, setIsSilent] = useState(isBack);
  useEffect(() => {
    const timer = setTimeout(setIsSilent, OPENING_MS, false);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div data-row={name} aria-live={isSilent ? 'off' : undefined} onClickCapture={onPress}>
      {children}
    </div>
  );
}

export function ConversationEmptyState({
  title = 'No messages yet',
  description = 'Start a conversation to see messages here',
  icon,
  children,
}: {
  title?: ReactNode;
  description?: ReactNode;
  icon?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <div className="grid min-h-full grid-cols-1 place-items-center p-8">
      {children ?? (
        <EmptyState icon={icon} title={title}>
          {description}
        </EmptyState>
      )}
    </div>
  );
}

const DRAWN_MS = 500;

/** Reads older messages. The rows keep the reader's place. */
export function ConversationScrollback({
  hasMore,
  busy = false,
  onLoad,
  label = 'Load earlier messages',
}: {
  hasMore: boolean;
  busy?: boolean;
  onLoad: () => Promise<unknown>;
  label?: string;
}) {
  const { readsBack, untilStill } = useLog();
  const [loading, load] = useBusy(async () => {
    if (busy || loading) return;
    // Rows below that are measured as others come in above would move what is read.
    await untilStill();
    readsBack.current = true;
    await onLoad().catch(() => {});
    // They are drawn by then.
    setTimeout(() => {
      readsBack.current = false;
    }, DRAWN_MS);
  });
  const isBusy = busy || loading;
  if (!hasMore) return null;
  return (
    // It stays the same button, so that the keyboard can go on from it.
    <Button variant="ghost" size="xs" aria-disabled={isBusy} onClick={load}>
      {isBusy ? <Spinner label="Loading earlier messages…" className="text-inherit text-xs" /> : label}
    </Button>
  );
}

/** Leads back to the end once the reader has left it, and says whether something came there since: `latest` names what is last. */
export function ProjectChatNewActivityButton({ latest }: { latest: string }) {
  const { atBottom, scrollToBottom } = useLog();
  const [seen, setSeen] = useState(latest);
  if (atBottom && seen !== latest) setSeen(latest);
  if (atBottom) return null;
  return (
    <div className="-mt-12 pointer-events-none sticky bottom-4 z-10 flex h-12 items-end justify-center">
      <Button
        variant="outline"
        size="sm"
        onClick={scrollToBottom}
        className="pointer-events-auto rounded-full bg-raised shadow-lg"
      >
        <ArrowDown aria-hidden="true" />
        {seen === latest ? 'Latest' : 'New activity'}
      </Button>
    </div>
  );
}
