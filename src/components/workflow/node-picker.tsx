'use client';

import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import { listOf } from '@/common/records/schema';
import { NodeType } from '@/common/records/workflow';
import { searchText } from '@/common/text/search-text.pure';
import {
  getNodeColors,
  getNodeIcon,
  NODE_CATEGORIES,
  type NodeColors,
  nodeCategory,
} from '@/src/components/connections/node-types';
import { cn, ErrorNote, IconButton, IconRenderer, Modal, SearchField, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * The place of a category in the fixed order. An id that isn't listed there gives -1 and so sorts
 * before the others.
 */
const placeOf = (id: string) => NODE_CATEGORIES.findIndex((category) => category.id === id);

/** Asks which kind of node comes next. */
export function NodePicker({
  open,
  onOpenChange,
  onAddNode,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onAddNode: (type: NodeType) => void;
}) {
  // Taking the picker away while closed drops its search and category, so each opening starts at
  // the categories. The node types are not asked for until then either.
  if (!open) return null;
  return (
    <Picker
      onClose={() => onOpenChange(false)}
      onPick={(type) => {
        // Picking also closes: the caller needs to handle just the added type.
        onAddNode(type);
        onOpenChange(false);
      }}
    />
  );
}

/**
 * Goes through three views in one window: the categories, the types of one category, and the hits
 * of a search. Search and category are the whole state; everything shown is worked out from them
 * and the loaded types.
 */
function Picker({ onClose, onPick }: { onClose: () => void; onPick: (type: NodeType) => void }) {
  // A failed request leaves the list empty, so once loading is over an empty list is shown as an
  // error with a retry.
  const { data, loading, reload } = useQuarnFetch('/workflows/node-types/all', { reads: listOf(NodeType) });
  const types = data ?? [];
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState<string | null>(null);

  // Built from the loaded types, so a category without any type doesn't appear. Types without a
  // category are skipped here and can be reached by searching alone.
  const categories = [...new Set(types.flatMap((type) => type.category || []))].sort(
    (a, b) => placeOf(a) - placeOf(b),
  );
  // The search and the texts go through the same conversion, so that they can be compared. Spaces
  // alone don't count as a search.
  const words = searchText(search.trim());
  // Words take precedence over the category: a search begun inside one category still looks
  // through all types, by shown name, internal name and description. The filter makes a new array,
  // so sorting it leaves the loaded data as it was.
  const shown = types
    .filter((type) =>
      words
        ? [type.display_name, type.name, type.description].some((text) =>
            searchText(text ?? '').includes(words),
          )
        : type.category === category,
    )
    .sort((a, b) => a.display_name.localeCompare(b.display_name));
  // False while there are neither words nor a category, which is when the categories are shown.
  const listing = Boolean(words || category);

  return (
    <Modal
      title={words ? 'Search Results' : category ? nodeCategory(category).label : 'What happens next?'}
      back={
        search || category ? (
          <IconButton
            size="xs"
            label="Back"
            onClick={() => {
              // Both are cleared, so one press leads back to the categories even from a search
              // begun inside one.
              setSearch('');
              setCategory(null);
            }}
          >
            <ArrowLeft />
          </IconButton>
        ) : null
      }
      onClose={onClose}
    >
      <SearchField
        label="Search nodes"
        placeholder="Search nodes..."
        value={search}
        onChange={setSearch}
        onKeyDown={(event) => {
          // Enter picks the top hit, so a node can be added without leaving the search box.
          // Without words there is no hit to take, and the key is left alone.
          const first = words ? shown[0] : undefined;
          if (event.key !== 'Enter' || !first) return;
          event.preventDefault();
          onPick(first);
        }}
      />
      <div className="mt-3 h-[min(26rem,55vh)] overflow-y-auto">
        {loading ? (
          <Spinner className="w-full justify-center py-10" />
        ) : types.length === 0 ? (
          <ErrorNote
            reason="The kinds of nodes couldn’t be loaded. Check your connection."
            onRetry={reload}
          />
        ) : !listing ? (
          categories.map((id) => {
            const { label, description, icon, colors } = nodeCategory(id);
            return (
              <Row
                key={id}
                icon={icon}
                colors={colors}
                title={label}
                note={description}
                onClick={() => setCategory(id)}
              />
            );
          })
        ) : shown.length === 0 ? (
          <p role="status" className="py-10 text-center text-muted-foreground">
            No nodes found
          </p>
        ) : (
          shown.map((type) => (
            <Row
              key={type.name}
              icon={getNodeIcon(type.name)}
              colors={getNodeColors(type.name)}
              title={type.display_name}
              note={type.description ?? ''}
              onClick={() => onPick(type)}
            />
          ))
        )}
      </div>
    </Modal>
  );
}

/**
 * One line of the list, used for categories and types alike; a click opens the first and picks the
 * second.
 */
function Row({
  icon,
  colors,
  title,
  note,
  onClick,
}: {
  icon: string;
  colors: NodeColors;
  title: string;
  /**
   * Empty for a type without a description; cut off where it is too long for the line.
   */
  note: string;
  onClick: () => void;
}) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="bm-focus -outline-offset-2 flex w-full items-center gap-3 rounded-md px-2 py-2 text-left hover:bg-accent"
    >
      <span
        className={cn(
          'grid size-9 shrink-0 place-items-center rounded-md border',
          colors.bg,
          colors.border,
          colors.icon,
        )}
      >
        <IconRenderer icon={icon} size={18} alt="" />
      </span>
      <span className="min-w-0">
        <span className="block font-medium text-sm">{title}</span>
        <span className="block truncate text-muted-foreground text-xs">{note}</span>
      </span>
    </button>
  );
}
