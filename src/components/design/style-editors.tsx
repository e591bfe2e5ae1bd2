'use client';

import { Code2 } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { ElementPatch, InspectedNode } from '@/common/design/frame-messages';
import { paintedHex } from '@/src/components/common/painted-hex';
import { cn, Textarea } from '@/src/components/kit';
import {
  fieldGroups,
  meantValue,
  parseStyle,
  type StyleField,
  stylePatch,
  styleText,
} from './style-fields.pure';

/**
 * Takes only what has changed: styles by property, or the text. The editors call it when a field
 * is left or a choice is final, not with each key.
 */
type OnPatch = (patch: ElementPatch) => void;

const CONTROL =
  'h-7 w-full min-w-0 rounded-md border border-input bg-raised px-2 text-xs outline-none focus-visible:border-primary focus-visible:ring-2 focus-visible:ring-primary/20 aria-invalid:border-danger';

/** The looks of an element, a control for each. */
export function StyleFields({
  tab,
  node,
  onPatch,
}: {
  tab: 'simple' | 'pro';
  node: InspectedNode;
  onPatch: OnPatch;
}) {
  // Rows are keyed by property, so one can stay mounted while it goes on to show another element.
  // That is why Swatch and TextValue follow their props with effects.
  return fieldGroups(tab, node).map(({ title, fields }) => (
    <section key={title} aria-label={title} className="border-t px-3 py-2.5">
      <h4 className="mb-1.5 font-medium text-xs">{title}</h4>
      {fields.map((field) => (
        <FieldRow key={field.prop} field={field} onPatch={onPatch} />
      ))}
    </section>
  ));
}

function FieldRow({ field, onPatch }: { field: StyleField; onPatch: OnPatch }) {
  const { prop, label, kind, options = [], value, computed, overridden } = field;
  const id = useId();
  // A control that is left as it was sends nothing. An empty string does go out: it is what a
  // cleared text field gives, and the same sign that stylePatch uses for a removed property.
  const set = (next: string) => next !== value && onPatch({ styles: { [prop]: next } });
  return (
    <div className="flex items-center gap-2 py-0.5">
      <label
        htmlFor={id}
        title={prop}
        className="flex w-[86px] shrink-0 items-center gap-1.5 truncate text-muted-foreground text-xs"
      >
        {overridden ? (
          <span className="size-1.5 shrink-0 rounded-full bg-(--bm-blue)">
            <span className="sr-only">Set on this element: </span>
          </span>
        ) : null}
        {label}
      </label>
      {kind === 'select' ? (
        <select id={id} className={CONTROL} value={value} onChange={({ target }) => set(target.value)}>
          {options.includes(value) ? null : <option value={value}>{value || '—'}</option>}
          {options.map((option) => (
            <option key={option}>{option}</option>
          ))}
        </select>
      ) : (
        <>
          {kind === 'color' ? <Swatch label={label} color={computed} onPick={set} /> : null}
          <TextValue id={id} prop={prop} value={value} onCommit={set} />
        </>
      )}
    </div>
  );
}

/** The picker tells of every colour on the way; only the one that it is closed with counts. */
function Swatch({ label, color, onPick }: { label: string; color: string; onPick: (color: string) => void }) {
  // Uncontrolled: the browser holds the colour while the picker is open, so a render doesn't put
  // the old one back.
  const input = useRef<HTMLInputElement>(null);
  // The listener below is attached once and would otherwise keep the first onPick, which compares
  // with the value of the first render.
  const pick = useEffectEvent(onPick);
  // React's onChange follows the native `input` event, which comes with every move in the picker.
  // The native `change` waits for the final choice, so it is listened to directly.
  useEffect(() => {
    const { current: element } = input;
    const choose = () => element && pick(element.value);
    element?.addEventListener('change', choose);
    return () => element?.removeEventListener('change', choose);
  }, []);
  // Setting the value by script fires no `change`, so following the page sends no patch back.
  useEffect(() => {
    if (input.current) input.current.value = paintedHex(color);
  }, [color]);
  return (
    <input
      ref={input}
      type="color"
      aria-label={`Pick: ${label}`}
      className="bm-focus size-7 shrink-0 rounded-md border border-input bg-raised p-0.5"
    />
  );
}

function TextValue({
  id,
  prop,
  value,
  onCommit,
}: {
  id: string;
  prop: string;
  value: string;
  onCommit: (next: string) => void;
}) {
  const [draft, setDraft] = useState(value);
  const [refused, setRefused] = useState(false);
  // A ref and not state: Escape blurs the field at once, and the blur handler still sees the draft
  // of the last render. Without this mark it would commit what was just given up.
  const abandoned = useRef(false);
  // A new value from outside replaces the draft, be it another element's or the patch that has
  // come back.
  useEffect(() => {
    setDraft(value);
    setRefused(false);
  }, [value]);
  // With font-size at 16px, typing 18 makes both the draft and the patch 18px. Typing `big` sends
  // nothing and leaves the draft standing, marked as refused.
  const commit = () => {
    const typed = draft.trim();
    if (typed === value) return;
    const meant = meantValue(prop, typed, CSS.supports);
    setRefused(meant === undefined);
    // Compared with undefined and not tested for truth, because an empty string is a valid answer
    // that clears the property.
    if (meant === undefined) return;
    setDraft(meant);
    onCommit(meant);
  };
  return (
    <input
      id={id}
      value={draft}
      spellCheck={false}
      aria-invalid={refused || undefined}
      title={refused ? `${prop} takes no such value.` : undefined}
      className={cn(CONTROL, 'font-mono text-2xs')}
      onChange={({ target }) => {
        setDraft(target.value);
        setRefused(false);
      }}
      onBlur={() => {
        // Only leaving the field commits. Enter just blurs it, so nothing is sent twice.
        if (!abandoned.current) commit();
        abandoned.current = false;
      }}
      onKeyDown={({ key, currentTarget, nativeEvent }) => {
        // While an input method is composing, Enter and Escape belong to it and must not end the
        // edit.
        if (nativeEvent.isComposing) return;
        if (key === 'Escape') {
          abandoned.current = true;
          setDraft(value);
          setRefused(false);
        }
        if (key === 'Enter' || key === 'Escape') currentTarget.blur();
      }}
    />
  );
}

/** What one reads in an element, to be written anew. */
export function ContentField({ node, onPatch }: { node: InspectedNode; onPatch: OnPatch }) {
  const [draft, setDraft] = useState(node.text);
  // Text that changes from outside replaces a draft that hasn't been left yet.
  useEffect(() => setDraft(node.text), [node.text]);
  return (
    <section aria-label="Content" className="border-t px-3 py-2.5">
      <h4 className="mb-1.5 font-medium text-xs">Content</h4>
      <Textarea
        rows={2}
        aria-label="Text of the element"
        className="max-h-48 min-h-13 text-xs"
        maxLength={4000}
        value={draft}
        onChange={({ target }) => setDraft(target.value)}
        onBlur={() => draft !== node.text && onPatch({ text: draft })}
      />
    </section>
  );
}

/** The element's own style as its file will have it. */
export function StyleCode({ node, onPatch }: { node: InspectedNode; onPatch: OnPatch }) {
  // A string, so the effect below compares contents: a new node object with the same inline style
  // leaves the draft alone.
  const own = styleText(node.inline);
  const [draft, setDraft] = useState(own);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    setDraft(own);
    setError(null);
  }, [own]);
  const commit = () => {
    const parsed = parseStyle(draft);
    setError(parsed.ok ? null : parsed.error);
    if (!parsed.ok) return;
    // With `color: red` and `gap: 8px` set, a text of just `color: blue` gives an empty gap and a
    // blue colour.
    const styles = stylePatch(node.inline, parsed.styles);
    // Nothing is sent if only blank lines, spacing or semicolons were changed.
    if (Object.keys(styles).length > 0) onPatch({ styles });
  };
  return (
    <div className="border-t px-3 py-3">
      <Textarea
        rows={10}
        aria-label="Style of the element"
        aria-invalid={error ? true : undefined}
        spellCheck={false}
        placeholder="font-size: 16px;"
        className="min-h-44 font-mono text-2xs leading-5"
        value={draft}
        onChange={({ target }) => setDraft(target.value)}
        onBlur={commit}
      />
      {error ? (
        <p role="alert" className="mt-1.5 text-danger text-xs">
          {error}
        </p>
      ) : null}
      <p className="mt-1.5 flex gap-1.5 text-faint text-xs">
        <Code2 aria-hidden="true" className="mt-0.5 size-3.5 shrink-0" />
        One declaration per line. This is what a save will write.
      </p>
    </div>
  );
}
