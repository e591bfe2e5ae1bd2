import { Search } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { Input } from './field';

/** Narrows a list down while one types. On a page of its own a lens says what it is for. */
export function SearchField({
  label,
  lens = false,
  onChange,
  className,
  ...rest
}: Omit<ComponentProps<'input'>, 'type' | 'onChange'> & {
  label: string;
  lens?: boolean;
  onChange: (text: string) => void;
}) {
  const field = (
    <Input
      type="search"
      aria-label={label}
      className={lens ? 'pl-8' : className}
      onChange={({ target }) => onChange(target.value)}
      {...rest}
    />
  );
  if (!lens) return field;
  return (
    <div className={cn('relative', className)}>
      <Search
        aria-hidden="true"
        className="-translate-y-1/2 pointer-events-none absolute top-1/2 left-2.5 size-4 text-faint"
      />
      {field}
    </div>
  );
}
