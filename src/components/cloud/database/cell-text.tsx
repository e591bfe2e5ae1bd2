import { cutText } from '@/common/text/text-clamp.pure';
import type { TableViewMode } from '@/src/components/cloud/table-schema.pure';
import { cn } from '@/src/components/kit';
import { formatCellValue, textForm } from '@/src/components/records/cell-format.pure';

const MAX_LENGTH = 120;

/** A stored value: for reading, or as the database has it. */
export function StoredValue({
  value,
  mode,
  copied,
}: {
  value: unknown;
  mode: TableViewMode;
  /** What is copied in its place by whoever reads it. */
  copied?: string;
}) {
  if (mode === 'simple') {
    const { text, title, muted } = formatCellValue(value, undefined, true);
    return (
      <span title={title} data-copied={copied} className={cn(muted && 'text-faint')}>
        {text}
      </span>
    );
  }
  if (value === null || value === undefined) return <span className="text-faint italic">null</span>;
  const text = textForm(value);
  return (
    <span title={text} className="font-mono text-xs">
      {cutText(text, MAX_LENGTH)}
    </span>
  );
}
