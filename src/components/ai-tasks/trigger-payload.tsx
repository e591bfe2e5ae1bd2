'use client';

import { type ReactNode, useState } from 'react';
import { isRecord } from '@/common/daemon/json.pure';
import { plural, titleCase } from '@/common/text/title-case.pure';
import { FoldMark, Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit';

/**
 * A list of three gives 3 and a record with two keys gives 2. Whatever is neither, such as a plain
 * string as the body, counts as 1.
 */
const countOf = (value: unknown) =>
  Array.isArray(value) ? value.length : isRecord(value) ? Object.keys(value).length : 1;
/**
 * Lists pass as well as records, so callers tell them apart afterwards. The null check is needed
 * because `typeof null` is 'object' too.
 */
const isNested = (value: unknown): value is object => typeof value === 'object' && value !== null;
/**
 * In characters: text of 120 still stands inline, text of 121 gets a paragraph that keeps its line
 * breaks.
 */
const LONG = 120;
/**
 * Compared with the depth of the record that holds a fold, not of what is inside it. For `a.b.c`,
 * all nested, `a` is drawn at depth 0 and `b` at depth 1, so both start open; `c` is drawn at
 * depth 2 and starts closed.
 */
const SHOWN_DEPTH = 1;

/** What came in with the event that started a workflow. */
export function TriggerPayload({ body }: { body: unknown }) {
  return (
    <Fold title="Trigger Payload" detail={plural(countOf(body), 'field')} className="border-t pt-2">
      <Tabs defaultValue="preview">
        <TabsList>
          <TabsTrigger value="preview">Preview</TabsTrigger>
          <TabsTrigger value="json">JSON</TabsTrigger>
        </TabsList>
        <TabsContent value="preview" className="max-h-75 overflow-auto pt-2">
          <Value value={body} depth={0} />
        </TabsContent>
        <TabsContent value="json">
          <pre className="max-h-75 overflow-auto pt-2 font-mono text-xs">{JSON.stringify(body, null, 2)}</pre>
        </TabsContent>
      </Tabs>
    </Fold>
  );
}

function Fold({
  title,
  detail,
  initiallyOpen = false,
  className,
  children,
}: {
  title: string;
  /** Only while it is closed. */
  detail: string;
  initiallyOpen?: boolean;
  className?: string;
  children: ReactNode;
}) {
  // Read on mount only: a later change of `initiallyOpen` moves nothing. Closing unmounts the
  // children, so folds inside forget what the user did and start from their own `initiallyOpen`
  // again.
  const [open, setOpen] = useState(initiallyOpen);
  return (
    <div className={className}>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-center gap-1.5 rounded-sm py-0.5 text-left"
      >
        <FoldMark open={open} className="size-3.5 text-faint" />
        <span className="font-medium">{title}</span>
        {open ? null : <span className="text-faint text-xs">{detail}</span>}
      </button>
      {open ? <div className="pt-1 pl-5">{children}</div> : null}
    </div>
  );
}

/**
 * Calls itself for list items and record fields, one depth further each time. The order of the
 * checks matters: null, booleans and scalars are gone before the list test, so only records reach
 * `Object.entries`.
 */
function Value({ value, depth }: { value: unknown; depth: number }): ReactNode {
  // Only these two become a dash; 0, false and empty text are values and go on.
  if (value === null || value === undefined) return <span className="text-faint">—</span>;
  if (typeof value === 'boolean') {
    return <span className={value ? 'text-success' : 'text-danger'}>{value ? 'Yes' : 'No'}</span>;
  }
  if (!isNested(value)) {
    const text = String(value);
    return text.length > LONG ? <p className="whitespace-pre-wrap break-words">{text}</p> : text;
  }
  if (Array.isArray(value)) {
    if (value.length === 0) return <span className="text-faint">Empty list</span>;
    // One item of another kind changes the whole list: `['a', 2]` becomes small labels in a row,
    // `['a', null]` becomes blocks numbered #1 and #2, each drawn by `Value`.
    const plain = value.every((item) => typeof item === 'string' || typeof item === 'number');
    return plain ? (
      <span className="flex flex-wrap gap-1">
        {value.map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
          <span key={index} className="rounded-sm bg-muted px-1.5 text-xs leading-5">
            {item}
          </span>
        ))}
      </span>
    ) : (
      value.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <div key={index} className="py-1">
          <p className="text-faint text-xs">#{index + 1}</p>
          <Value value={item} depth={depth + 1} />
        </div>
      ))
    );
  }
  return (
    <dl className="space-y-1">
      {Object.entries(value).map(([key, own]) => {
        // For display only. `a_b` and `a b` end up with the same name, so the React key stays the
        // raw one.
        const name = titleCase(key.replaceAll('_', ' '));
        return isNested(own) ? (
          <Fold
            key={key}
            title={name}
            detail={plural(countOf(own), Array.isArray(own) ? 'item' : 'field')}
            initiallyOpen={depth <= SHOWN_DEPTH}
          >
            <Value value={own} depth={depth + 1} />
          </Fold>
        ) : (
          <div key={key} className="flex gap-2">
            <dt className="shrink-0 text-muted-foreground">{name}</dt>
            <dd className="min-w-0">
              <Value value={own} depth={depth + 1} />
            </dd>
          </div>
        );
      })}
    </dl>
  );
}
