import type { BlockNoteEditor } from '@blocknote/core';
import {
  DeleteLinkButton,
  EditLinkButton,
  LinkToolbar,
  type LinkToolbarProps,
  useComponentsContext,
  useDictionary,
} from '@blocknote/react';
import { ExternalLink } from 'lucide-react';
import { openExternalUrl } from '@/src/components/common/open-links';
import { writeBehindSelection } from './document-input';

/** The editor would open a window, and a letter has none. */
export const openLink = ({ target }: MouseEvent): void =>
  openExternalUrl((target as Element).closest('a')?.getAttribute('href'));

/** What a link offers; the editor's own button opens a window, too. */
export function DocumentLinkToolbar(props: LinkToolbarProps) {
  const { LinkToolbar: Parts } = useComponentsContext()!;
  const { tooltip } = useDictionary().link_toolbar.open;
  return (
    <LinkToolbar {...props}>
      <EditLinkButton {...props} />
      <Parts.Button
        className="bn-button"
        label={tooltip}
        mainTooltip={tooltip}
        isSelected={false}
        icon={<ExternalLink aria-hidden="true" className="size-4" />}
        onClick={() => openExternalUrl(props.url)}
      />
      <DeleteLinkButton {...props} />
    </LinkToolbar>
  );
}

/**
 * What the editor leaves undone for a link that is entered: it makes a page's address also of `ruth@example.com`, and its
 * words stay selected.
 */
export function finishLinks(editor: BlockNoteEditor): void {
  const edit = editor.editLink.bind(editor);
  editor.editLink = (url, ...rest) => {
    edit(url.replace(/^https:\/\/(?=[^\s/?#@:]+@[^\s/?#@:]+$)/, 'mailto:'), ...rest);
    writeBehindSelection(editor);
  };
}
