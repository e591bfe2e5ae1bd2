import { readTime } from '@/common/text/relative-time.pure';

/** What a sub-agent can be a specialist in. Its value is kept in the agent's record. */
export const DOMAINS = [
  { value: 'general', label: 'General', icon: '🤖' },
  { value: 'coding', label: 'Coding', icon: '💻' },
  { value: 'design', label: 'Design', icon: '🎨' },
  { value: 'research', label: 'Research', icon: '🔎' },
  { value: 'writing', label: 'Writing', icon: '📝' },
  { value: 'data', label: 'Data', icon: '📊' },
  { value: 'marketing', label: 'Marketing', icon: '📣' },
  { value: 'sales', label: 'Sales', icon: '🤝' },
  { value: 'support', label: 'Customer support', icon: '💬' },
  { value: 'finance', label: 'Finance', icon: '💰' },
  { value: 'operations', label: 'Operations', icon: '📦' },
] as const;

export const domainOf = (value: string) => DOMAINS.find((domain) => domain.value === value);

export const domainIcon = (value: string): string => domainOf(value)?.icon ?? '🤖';

const DAY = 24 * 60 * 60 * 1000;

/** How long ago an agent was made, in whole days; after a month, the day itself. */
export function ageText(createdAt: string, now = Date.now()): string {
  const made = new Date(readTime(createdAt));
  const days = Math.floor((now - made.getTime()) / DAY);
  if (days <= 0) return 'Today';
  if (days === 1) return 'Yesterday';
  return days < 30 ? `${days}d ago` : made.toLocaleDateString();
}
