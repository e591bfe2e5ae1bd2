import { MarkdownView } from '@/src/components/common/markdown-view';

/** What somebody wrote, in lines that are easy to read. */
export const MessageText = ({
  content,
  byAgent = true,
  compact = false,
}: {
  content: string;
  byAgent?: boolean;
  compact?: boolean;
}) => (
  <div className="min-w-0 max-w-[68ch]">
    <MarkdownView
      isAssistantContent={byAgent}
      compact={compact}
      // Rows of a spreadsheet that somebody pasted keep their columns apart.
      className={byAgent ? undefined : '[&_p]:whitespace-pre-wrap'}
      content={content}
    />
  </div>
);
