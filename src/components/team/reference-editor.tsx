'use client';

import { File, FileText, Folder, Globe, type LucideIcon, Plus, X } from 'lucide-react';
import { useRef, useState } from 'react';
import type { RoleReference } from '@/common/agents/agent-config';
import { Button, IconButton, Input, Menu, MenuContent, MenuItem, MenuTrigger } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { blankReference } from './teamSettings.pure';

/**
 * Typed over the kinds of RoleReference, so a kind added there won't compile until it has its
 * icon, label and placeholder here.
 */
const KIND: Record<RoleReference['kind'], { icon: LucideIcon; label: string; placeholder: string }> = {
  folder: { icon: Folder, label: 'Folder', placeholder: 'Path of a folder' },
  file: { icon: File, label: 'File', placeholder: 'Path of a file' },
  url: { icon: Globe, label: 'Web page', placeholder: 'https://' },
  doc: { icon: FileText, label: 'Project document', placeholder: 'Title of a document' },
};
/**
 * Object.keys is typed as plain strings, hence the cast. The menu follows the order above: folder,
 * file, url, doc.
 */
const KINDS = Object.keys(KIND) as RoleReference['kind'][];

/** What a teammate should look at first. */
export function ReferenceEditor({
  references,
  onChange,
}: {
  references: readonly RoleReference[];
  /**
   * Gets the whole list each time, as a new array; the one passed in is not changed.
   */
  onChange: (references: RoleReference[]) => void;
}) {
  /** Whoever has asked for a row writes in it next. */
  const [added, setAdded] = useState('');
  // Sits on the value field of the row whose id equals `added`, and is focused when the menu
  // closes. Opening the menu empties `added`, so closing it without a choice doesn't pull the
  // focus into a row added earlier.
  const field = useRef<HTMLInputElement>(null);
  // Only folder and file wait for a picker. For url and doc nothing is awaited, so their row is
  // already requested when the menu closes and wants to move the focus.
  const add = async (kind: RoleReference['kind']) => {
    const blank = blankReference(`ref_${crypto.randomUUID()}`, kind);
    // Without a desktop API the calls below give undefined, which is not the same as a cancelled
    // picker: the row is added empty, and its path can be typed.
    const desktop = desktopApi();
    const picked =
      kind === 'folder'
        ? await desktop?.selectFolder()
        : kind === 'file'
          ? await desktop?.selectFile()
          : undefined;
    // Closed without a choice.
    if (picked && !picked.path) return;
    // The id is remembered together with the new row, or the field would never get the ref.
    setAdded(blank.id);
    // A picked folder such as /work/docs becomes the value; without a picker it begins as an empty
    // text.
    onChange([...references, { ...blank, value: picked?.path ?? '' }]);
  };
  // Patches the one entry with this id and passes the others on as they are. An emptied
  // description arrives as undefined and not as an empty text.
  const edit = (id: string, changes: Partial<RoleReference>) =>
    onChange(references.map((entry) => (entry.id === id ? { ...entry, ...changes } : entry)));
  return (
    <div className="space-y-1.5">
      {references.map(({ id, kind, value, description = '' }) => {
        // The label also names the remove button as long as the row has no value, as in 'Remove
        // Folder'.
        const { icon: Icon, label, placeholder } = KIND[kind];
        return (
          <div key={id} className="flex items-center gap-1.5">
            <Icon aria-label={label} className="size-4 shrink-0 text-muted-foreground" />
            <Input
              ref={id === added ? field : undefined}
              aria-label={label}
              placeholder={placeholder}
              value={value}
              onChange={({ target }) => edit(id, { value: target.value })}
            />
            <Input
              aria-label="What it is for"
              placeholder="What it is for"
              value={description}
              onChange={({ target }) => edit(id, { description: target.value || undefined })}
            />
            <IconButton
              size="xs"
              label={`Remove ${value || label}`}
              onClick={() => onChange(references.filter((entry) => entry.id !== id))}
            >
              <X aria-hidden="true" />
            </IconButton>
          </div>
        );
      })}
      <Menu onOpenChange={(open) => open && setAdded('')}>
        <MenuTrigger asChild>
          <Button variant="ghost" size="xs" className="-ml-2">
            <Plus aria-hidden="true" />
            Add a reference
          </Button>
        </MenuTrigger>
        <MenuContent onCloseAutoFocus={() => field.current?.focus()}>
          {KINDS.map((kind) => {
            const { icon: Icon, label } = KIND[kind];
            return (
              <MenuItem key={kind} onSelect={() => void add(kind)}>
                <Icon /> {label}
              </MenuItem>
            );
          })}
        </MenuContent>
      </Menu>
    </div>
  );
}
