'use client';

import { ChevronDown, ChevronRight } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import type { ElementPatch, InspectedNode, LayerNode } from '@/common/design/frame-messages';
import { cn, Mono, SegmentedTabs } from '@/src/components/kit';
import { type LayerRow, layerRows, withAncestors } from './layers.pure';
import { PictureSection, type PictureTools } from './picture-section';
import { ContentField, StyleCode, StyleFields } from './style-editors';

/**
 * `as const` keeps the values literal, so `InspectorTab` follows from this list and a new entry
 * widens the type by itself.
 */
const TABS = [
  { value: 'simple', label: 'Simple' },
  { value: 'pro', label: 'Pro' },
  { value: 'code', label: 'Code' },
] as const;
export type InspectorTab = (typeof TABS)[number]['value'];

/** The elements of a page, and what can be changed on the selected one. */
export function InspectorPanel({
  tree,
  truncated,
  node,
  elementKey,
  pictures,
  tab,
  disabled,
  onTab,
  onSelect,
  onPatch,
  onPatchLater,
  onTyping,
}: {
  /**
   * While this is null, the list of layers gives way to a hint on how to pick something.
   */
  tree: LayerNode | null;
  truncated: boolean;
  /**
   * Null while nothing is selected; the lower half then shows a hint instead of fields.
   */
  node: InspectedNode | null;
  /** Of the selected element, which can get another address. */
  elementKey: string;
  pictures: PictureTools;
  tab: InspectorTab;
  /** While changes are saved, no new ones come in between. */
  disabled: boolean;
  onTab: (tab: InspectorTab) => void;
  onSelect: (id: string) => void;
  onPatch: (patch: ElementPatch) => void;
  /**
   * For a patch that is still being made. It can come to null, when there is nothing to change.
   */
  onPatchLater: (making: Promise<ElementPatch | null>) => void;
  /** Something was typed that the page doesn't have yet, until the field is left. */
  onTyping: (typing: boolean) => void;
}) {
  const details = useRef<HTMLDivElement>(null);
  // The element that Enter was pressed on in the list, until its details arrive. A ref will do,
  // since nothing on screen depends on it.
  const wanted = useRef<string | null>(null);
  // Forgets the wish before moving the focus. Otherwise each later update of the same element
  // would run the effect below and pull the focus back to the first field.
  const goIn = () => {
    wanted.current = null;
    details.current?.querySelector<HTMLElement>('section :is(textarea, input, select, button)')?.focus();
  };
  // What can be changed on it is there only once the page has told.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another element is the reason
  useEffect(() => {
    // Selecting takes a round trip through the parent, so `node` can still be another element when
    // this runs. The ids are compared for that reason, and the wish stays until the right one
    // comes.
    if (node && node.id === wanted.current) goIn();
  }, [node]);
  return (
    <aside
      aria-label="Selected element"
      className="flex w-[280px] shrink-0 flex-col border-l bg-surface @max-lg:h-1/2 @max-lg:w-full @max-lg:border-t @max-lg:border-l-0"
      inert={disabled}
      onInput={({ target }) =>
        (target as Element).matches('textarea, input:not([type=color])') && onTyping(true)
      }
      onBlur={() => onTyping(false)}
    >
      <h3 className="px-3 pt-2.5 pb-1.5 font-medium text-xs">Layers</h3>
      <Layers
        tree={tree}
        truncated={truncated}
        onSelect={onSelect}
        onEnter={(id) => {
          // For the element that is already selected there may be no new `node` to set off the
          // effect, so the focus moves at once.
          if (id === node?.id) return goIn();
          // Must be set before `onSelect`, so that it is in place whenever the new `node` comes
          // in.
          wanted.current = id;
          onSelect(id);
        }}
        selected={node?.id ?? null}
      />
      <div ref={details} className="min-h-0 flex-1 overflow-y-auto border-t">
        {node ? (
          <>
            <ElementHeader node={node} onSelect={onSelect} />
            <SegmentedTabs
              label="How to change it"
              size="sm"
              value={tab}
              onChange={onTab}
              options={TABS}
              className="mx-3 mb-2.5"
            />
            {tab === 'code' ? (
              <StyleCode key={elementKey} node={node} onPatch={onPatch} />
            ) : (
              <>
                {node.editableText ? (
                  <ContentField key={`text ${elementKey}`} node={node} onPatch={onPatch} />
                ) : null}
                <PictureSection
                  key={`picture ${elementKey}`}
                  node={node}
                  onPatch={onPatch}
                  onPatchLater={onPatchLater}
                  tools={pictures}
                />
                <StyleFields key={`style ${elementKey}`} tab={tab} node={node} onPatch={onPatch} />
              </>
            )}
          </>
        ) : (
          <p className="p-3 text-muted-foreground text-xs">
            Click something on a page to see exactly what it is.
          </p>
        )}
      </div>
    </aside>
  );
}

/**
 * Names the element and the way down to it. The last entry of `path` is left out of the buttons,
 * and the class stands in where the element has no text.
 */
function ElementHeader({ node, onSelect }: { node: InspectedNode; onSelect: (id: string) => void }) {
  const { tag, text, attrs, path, rect } = node;
  return (
    <header className="flex flex-col gap-1 px-3 py-2.5">
      <p className="flex items-baseline gap-2 text-xs">
        <Mono className="font-medium">{tag}</Mono>
        <span className="truncate text-muted-foreground">{text || attrs.class}</span>
      </p>
      <p className="flex flex-wrap items-center gap-x-0.5 text-2xs text-faint">
        {path.slice(0, -1).map(({ id, tag: name, label }) => (
          <button
            key={id}
            type="button"
            title={label}
            className="bm-focus rounded-sm px-0.5 font-mono hover:text-foreground"
            onClick={() => onSelect(id)}
          >
            {name} ›
          </button>
        ))}
        <span className="tabular-nums">
          {Math.round(rect.width)}×{Math.round(rect.height)}
        </span>
      </p>
    </header>
  );
}

function Layers({
  tree,
  truncated,
  selected,
  onSelect,
  onEnter,
}: {
  tree: LayerNode | null;
  truncated: boolean;
  selected: string | null;
  onSelect: (id: string) => void;
  /** By keyboard: selects it, and goes to what can be changed on it. */
  onEnter: (id: string) => void;
}) {
  // Ids are dotted positions, with '' for the page itself. Opening '' and '1' shows the page, its
  // children and the children of '1' at the start.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => new Set(['', '1']));
  const rows = useMemo(() => (tree ? layerRows(tree, expanded) : []), [tree, expanded]);
  const list = useRef<HTMLDivElement>(null);
  // An element can also be selected outside this list, as by the path buttons in the header, so
  // everything above it is opened. For "1.0.3" that is '', "1", "1.0" and "1.0.3" itself. If all
  // are open already, the same set comes back and React has nothing to render.
  useEffect(() => {
    if (selected !== null) setExpanded((before) => withAncestors(before, selected));
  }, [selected]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: its row may only be there once its ancestors are open
  useEffect(() => {
    // Depends on `rows` as well as `selected`: the first run may find no row, and the one after
    // the ancestors were opened does. `nearest` leaves the list still when the row is already in
    // view.
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [selected, rows]);
  const toggle = (id: string) =>
    setExpanded((before) => {
      // Works on a copy, because React tells a change by the identity of the set. `delete` returns
      // true if the id was in it, which closes the row; otherwise the id is added and the row
      // opens.
      const next = new Set(before);
      if (!next.delete(id)) next.add(id);
      return next;
    });

  // Stands after the hooks, which have to run in the same order on every render.
  if (!tree) {
    return (
      <p className="h-[38%] px-3 text-muted-foreground text-xs">
        Pick a page and turn on Edit, then click anything on it.
      </p>
    );
  }
  // The order of the rows in the DOM is that of `rows`, so an index fits both. An index past the
  // last row finds nothing and the focus stays.
  const focusRow = (index: number) =>
    list.current?.querySelectorAll<HTMLElement>('[role=treeitem]')[index]?.focus();
  // Tells whether the key was used. ArrowUp on the first row, or ArrowRight on a row that is open
  // or has no children, falls through to false and keeps what the browser does with it. Opening
  // and closing move neither the focus nor the selection.
  const onKey = (key: string, { layer, open }: LayerRow, index: number): boolean => {
    if (key === 'ArrowDown') focusRow(index + 1);
    else if (key === 'ArrowUp' && index > 0) focusRow(index - 1);
    else if (key === 'ArrowRight' && !open && layer.children.length > 0) toggle(layer.id);
    else if (key === 'ArrowLeft' && open) toggle(layer.id);
    else if (key === 'Enter') onEnter(layer.id);
    else if (key === ' ') onSelect(layer.id);
    else return false;
    return true;
  };
  return (
    <div className="h-[38%] shrink-0 overflow-y-auto pb-1">
      <div ref={list} role="tree" aria-label="Elements of the page">
        {rows.map((row, index) => {
          const { layer, depth, open } = row;
          const Chevron = open ? ChevronDown : ChevronRight;
          return (
            <div
              key={layer.id}
              role="treeitem"
              aria-selected={layer.id === selected}
              aria-level={depth + 1}
              aria-expanded={layer.children.length > 0 ? open : undefined}
              tabIndex={layer.id === selected || (selected === null && index === 0) ? 0 : -1}
              className={cn(
                'flex h-6 cursor-default items-center gap-1 pr-2 text-xs outline-none hover:bg-accent focus-visible:bg-accent',
                layer.id === selected && 'bg-primary-soft text-link hover:bg-primary-soft',
              )}
              style={{ paddingLeft: 6 + 11 * depth }}
              onClick={() => onSelect(layer.id)}
              onKeyDown={(event) => {
                // Only used keys are held back: arrows and space would otherwise scroll the list
                // too, and handlers further up would see them. Tab and the rest pass through.
                if (!onKey(event.key, row, index)) return;
                event.preventDefault();
                event.stopPropagation();
              }}
            >
              {layer.children.length > 0 ? (
                // biome-ignore lint/a11y/noStaticElementInteractions: by keyboard, arrows do the same
                // biome-ignore lint/a11y/useKeyWithClickEvents: the same
                <span
                  className="shrink-0 text-faint hover:text-foreground"
                  onClick={(event) => {
                    // Without this the click would go on to the row and select the element, when
                    // it was only meant to be opened or closed.
                    event.stopPropagation();
                    toggle(layer.id);
                  }}
                >
                  <Chevron aria-hidden="true" className="size-3" />
                </span>
              ) : (
                <span className="w-3 shrink-0" />
              )}
              <span className="min-w-0 flex-1 truncate">{layer.label}</span>
              <Mono className="shrink-0 text-2xs text-faint">{layer.tag}</Mono>
            </div>
          );
        })}
      </div>
      {truncated ? (
        <p className="px-3 py-2 text-faint text-xs">
          This page is very large — the tree stops part way down. Clicking on the canvas still selects
          anything, listed or not.
        </p>
      ) : null}
    </div>
  );
}
