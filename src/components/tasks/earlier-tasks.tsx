import { Button } from '@/src/components/kit';

/** How many there are with those that weren't read; null where nobody knows how many that are. */
export const countWithEarlier = (read: number, earlier: number | null) =>
  earlier === null ? `${read}+` : (read + earlier).toLocaleString();

export const EarlierTasks = ({ onClick }: { onClick: () => void }) => (
  <Button size="sm" variant="ghost" className="w-full text-muted-foreground" onClick={onClick}>
    Show earlier ones
  </Button>
);
