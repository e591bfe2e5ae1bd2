'use client';

import { Check } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { recordOf } from '@/common/daemon/json.pure';
import { isSameJson } from '@/common/daemon/json-changes.pure';
import { titleCase } from '@/common/text/title-case.pure';
import { Button, IconButton, Select } from '@/src/components/kit';
import { VARIABLE_HIGHLIGHT_PATTERNS } from '@/src/components/workflow/variable-fields.pure';
import { VariableTextInput } from '@/src/components/workflow/variable-input';
import type { VariableMenuProps } from '@/src/components/workflow/variable-menu';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { DeleteButton, SectionHead } from './panel-form';
import { shownText } from './panel-values.pure';

/**
 * Stored messages may carry further keys. `readMessages` copies them along, and the edits below
 * spread the old message, so they survive a change of role or content.
 */
export interface PromptMessage {
  /**
   * Any text, not just the three roles offered below, since stored JSON can hold another one.
   */
  role: string;
  content: string;
}

/** As they can be edited: whoever wrote them as JSON may have left something out. */
export const readMessages = (stored: unknown): PromptMessage[] =>
  (Array.isArray(stored) ? stored : []).map(recordOf).map(({ role, content, ...more }) => ({
    ...more,
    role: shownText(role) || 'user',
    content: shownText(content),
  }));

/**
 * The stored value stays in lower case; only the label is put through `titleCase`.
 */
const ROLES = ['system', 'user', 'assistant'].map((value) => ({ value, label: titleCase(value) }));

/**
 * The conversation that a model is given. One message is edited at a time; what was changed is stored with the next one
 * that is confirmed or deleted.
 */
export function MessagesEditor({
  messages,
  onCommit,
  ...sources
}: VariableMenuProps & {
  /**
   * What is stored now. Cancelling an edit reads from here.
   */
  messages: readonly PromptMessage[];
  /**
   * Receives the whole conversation, not just the message that changed.
   */
  onCommit: (messages: PromptMessage[]) => void;
}) {
  // `rows` is what the editor shows, with edits that aren't stored yet. `of` is the state they
  // started from, and comparing the two tells whether anything is pending.
  const [working, setWorking] = useState({ rows: [...messages], of: messages });
  // The place of the message that is open for editing, or null. Being an index, it has to be moved
  // when an earlier message is deleted.
  const [editing, setEditing] = useState<number | null>(null);
  const isOwn = working.of.length === messages.length;
  const { rows, of } = isOwn ? working : { rows: [...messages], of: messages };
  // Changes the display only. `of` stays as it was, so the difference counts as unsaved.
  const show = (next: PromptMessage[]) => setWorking({ rows: next, of });
  // Stores the rows and makes them the new starting point in the same step. If `of` stayed behind,
  // the editor would go on reporting changes that had just been stored.
  const commit = (next: PromptMessage[]) => {
    setWorking({ rows: next, of: next });
    onCommit(next);
  };
  // Copies the list and swaps one entry. The array in the state is never altered in place.
  const change = (index: number, message: PromptMessage) =>
    show(rows.map((old, i) => (i === index ? message : old)));
  // Whoever closes the panel, or the application, has not said "Cancel"; whoever said it meant one message.
  const typed = rows.filter(({ content }, index) => content !== '' || of[index]);
  // Rows that were added and left blank are already filtered out of `typed`. Pressing "Add" on two
  // messages and typing nothing gives three rows but two in `typed`, equal to `of`, so nothing is
  // pending. A stored message that was emptied does stay in and counts as a change.
  const isTyped = !isSameJson(typed, of);
  // An effect event sees the values of the latest render. A plain closure in the effect below
  // would hold those of the first render, when nothing had been typed.
  const keep = useEffectEvent(() => isTyped && onCommit(typed));
  // Goes through `commit`, not `onCommit`, because the editor may stay open after this save and
  // has to know that its rows are stored.
  useUnsaved('workflow', isTyped, () => commit(typed));
  // The empty dependency list makes this cleanup run when the editor goes away, not after each
  // edit. It stores what is pending at that moment.
  useEffect(() => () => void keep(), []);

  return (
    <section aria-label="Messages" className="rounded-md border p-3">
      <SectionHead
        title="Messages"
        add="Add"
        onAdd={() => {
          // Appended at the end, so the places of the stored messages don't move. Nothing is
          // stored yet.
          show([...rows, { role: 'user', content: '' }]);
          // `rows` is still the old list here, so its length is the place of the new message: with
          // two messages, the new one opens at index 2.
          setEditing(rows.length);
        }}
      />
      {rows.length === 0 ? (
        <p className="text-faint text-xs">No messages defined. Add a message to start the conversation.</p>
      ) : null}
      <ul className="space-y-2">
        {rows.map((message, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a message is its place in the conversation
          <li key={index} className="group relative rounded-md border bg-surface">
            {editing === index ? (
              <div className="space-y-2 p-2.5">
                <Select
                  aria-label="Role"
                  value={message.role}
                  options={ROLES}
                  onChange={(role) => change(index, { ...message, role })}
                />
                <VariableTextInput
                  aria-label="Content"
                  multiline
                  value={message.content}
                  onChange={(content) => change(index, { ...message, content })}
                  {...sources}
                />
                <div className="flex justify-end gap-1">
                  <Button
                    variant="ghost"
                    size="xs"
                    onClick={() => {
                      // A message that is already stored gets its stored role and content back,
                      // while pending changes in other rows remain. The index fits both lists
                      // because new rows go to the end and a deletion is stored at once.
                      const stored = messages[index];
                      if (stored) change(index, stored);
                      setEditing(null);
                    }}
                  >
                    Cancel
                  </Button>
                  <IconButton
                    size="xs"
                    variant="default"
                    label="Confirm"
                    onClick={() => {
                      // Hands over all rows, including pending edits in messages that are closed
                      // by now.
                      commit(rows);
                      setEditing(null);
                    }}
                  >
                    <Check />
                  </IconButton>
                </div>
              </div>
            ) : (
              <>
                <button
                  type="button"
                  onClick={() => setEditing(index)}
                  className="bm-focus grid w-full grid-cols-[4rem_minmax(0,1fr)] gap-y-1 rounded-md p-2.5 pr-9 text-left text-xs hover:bg-accent"
                >
                  <span className="text-faint">Role</span>
                  <span>{titleCase(message.role)}</span>
                  <span className="text-faint">Content</span>
                  <span className="whitespace-pre-wrap break-words">
                    {message.content ? highlighted(message.content) : <i>Click to edit...</i>}
                  </span>
                </button>
                <div className="absolute top-1.5 right-1.5 opacity-0 focus-within:opacity-100 group-hover:opacity-100">
                  <DeleteButton
                    label={`Delete message ${index + 1}`}
                    onClick={() => {
                      // Deleting doesn't wait for a confirmation, and edits pending in the
                      // remaining rows are stored along with it.
                      commit(rows.filter((_, i) => i !== index));
                      // Keeps the same message open: with index 3 in editing, deleting index 1
                      // moves it to 2. The open message itself shows no delete button, so the two
                      // indexes are never equal.
                      if (editing !== null && editing > index) setEditing(editing - 1);
                    }}
                  />
                </div>
              </>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/** References in the colour of where they lead. */
function highlighted(text: string): ReactNode[] {
  // The patterns are run one after another, so their matches have to be sorted into the order of
  // the text. `matchAll` throws on a pattern without the global flag.
  const found = VARIABLE_HIGHLIGHT_PATTERNS.flatMap(({ pattern, color }) =>
    [...text.matchAll(pattern)].map((match) => ({ at: match.index, text: match[0], color })),
  ).sort((a, b) => a.at - b.at);
  // Marks how far the text has been drawn. In "Hi {{a}}!" with a match on "{{a}}" at 3, the loop
  // emits "Hi " and the reference, sets `end` to 8, and leaves "!" for the last slice. It counts
  // on matches that don't overlap, as a shared stretch would be drawn twice.
  let end = 0;
  const parts = found.flatMap(({ at, text: reference, color }) => {
    const before = text.slice(end, at);
    end = at + reference.length;
    return [
      before,
      <b key={at} style={{ color }}>
        {reference}
      </b>,
    ];
  });
  // Without any reference this slice is the whole text.
  return [...parts, text.slice(end)];
}
