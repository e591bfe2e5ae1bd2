'use client';

import { Check, CheckCheck, type LucideIcon, Paperclip, Trash2, X } from 'lucide-react';
import { cn, IconButton, OverlayDrawer } from '@/src/components/kit';
import { BrimletMark } from '@/src/components/kit/brand';
import { byDay, type ChatNotification, countsOf, shorten } from './notifications.pure';

/**
 * The drawer keeps no list of its own. Each button only calls back, and the change is seen once
 * the owner passes new `notifications`.
 */
interface DrawerProps {
  notifications: readonly ChatNotification[];
  onMarkAllRead: () => void;
  onClear: () => void;
  onDismiss: (id: string) => void;
  onClose: () => void;
  /**
   * The element the drawer stays inside, handed on to the overlay as it is.
   */
  within: HTMLElement | null;
}

/**
 * With an empty list the buttons for marking and clearing go and a line says so, but "Close"
 * always stays. Otherwise the cards are grouped by `byDay`, whose inner list is renamed to `own`
 * to keep it apart from the whole one.
 */
export function NotificationsDrawer({
  notifications,
  onMarkAllRead,
  onClear,
  onDismiss,
  onClose,
  within,
}: DrawerProps) {
  // `open` is fixed, so the caller shows and hides the drawer by mounting it. The `starting:`
  // style gives the position before the first frame, from which it slides in from the right.
  return (
    <OverlayDrawer
      open
      onClose={onClose}
      label="Notifications"
      width={280}
      within={within}
      className="transition-transform duration-300 ease-out starting:translate-x-full"
    >
      <header className="sticky top-0 z-10 flex h-10 shrink-0 items-center gap-0.5 border-b bg-surface pr-2 pl-4">
        <h2 className="flex-1 font-medium text-sm">Notifications</h2>
        {notifications.length > 0 ? (
          <>
            <HeaderButton title="Mark all read" icon={CheckCheck} onClick={onMarkAllRead} />
            <HeaderButton title="Clear all" icon={Trash2} onClick={onClear} />
          </>
        ) : null}
        <HeaderButton title="Close" icon={X} onClick={onClose} />
      </header>
      {notifications.length === 0 ? (
        <p className="grid flex-1 place-items-center text-muted-foreground text-sm">No notifications</p>
      ) : null}
      {byDay(notifications).map(({ day, notifications: own }) => (
        <section key={day} aria-label={day} className="px-3 py-2">
          <h3 className="px-1 pb-1 font-medium text-faint text-xs">{day}</h3>
          <ul className="space-y-1.5">
            {own.map((notification) => (
              <NotificationCard
                key={notification.id}
                notification={notification}
                onDismiss={() => onDismiss(notification.id)}
              />
            ))}
          </ul>
        </section>
      ))}
    </OverlayDrawer>
  );
}

/**
 * The icon is hidden from screen readers, so `title` is the only name the button has for them.
 */
const HeaderButton = ({
  title,
  icon: Icon,
  onClick,
}: {
  title: string;
  icon: LucideIcon;
  onClick: () => void;
}) => (
  <IconButton size="xs" label={title} onClick={onClick}>
    <Icon aria-hidden="true" />
  </IconButton>
);

/**
 * Holds just the types with a look of their own. Others, such as "waiting", fall back to the
 * Brimlet title, link colour and mark in the card.
 */
const LOOKS: Readonly<Record<string, [title: string, accent: string]>> = {
  task_complete: ['Task Complete', 'text-success'],
  task_failed: ['Task Failed', 'text-danger'],
};

function NotificationCard({
  notification,
  onDismiss,
}: {
  notification: ChatNotification;
  onDismiss: () => void;
}) {
  // `type` decides the title, colour and icon, `read` only how strongly the card stands out.
  const { type, text, timestamp, read } = notification;
  const [title, accent] = LOOKS[type] ?? ['Brimlet', 'text-link'];
  // Either count may be null. The line for them is left out when both are, and each is left out
  // alone otherwise.
  const { steps, artifacts } = countsOf(notification);
  // The British format gives 24 hours with two digits, such as 09:05, in the time zone of this
  // computer. The date is missing on purpose of space only in the card: the heading of the day
  // carries it.
  const time = new Date(timestamp).toLocaleTimeString('en-GB', { hour: '2-digit', minute: '2-digit' });
  // The left border of an unread card takes the current text colour, which is why the accent is
  // set on the whole item there and the title and text set their own. The time hides on hover and
  // focus because the dismiss button appears in the same corner. The text is cut after 120
  // characters.
  return (
    <li
      className={cn(
        'group relative rounded-md border bg-raised px-2.5 py-2 text-xs',
        read ? 'bm-recedes' : 'border-l-2 border-l-current',
        read ? null : accent,
      )}
    >
      <p className="flex items-center gap-1.5">
        <span className={cn('grid size-4 shrink-0 place-items-center [&_svg]:size-3.5', accent)}>
          {type === 'task_complete' ? <Check /> : type === 'task_failed' ? <X /> : <BrimletMark size={14} />}
        </span>
        <span className="flex-1 font-medium text-foreground">{title}</span>
        <time
          dateTime={timestamp}
          className="text-faint tabular-nums group-focus-within:invisible group-hover:invisible"
        >
          {time}
        </time>
      </p>
      <p className="mt-1 break-words text-muted-foreground">{shorten(text, 120)}</p>
      {steps || artifacts ? (
        <p className="mt-1 flex items-center gap-2 text-faint">
          {steps ? <span>{steps}</span> : null}
          {artifacts ? (
            <span className="flex items-center gap-1">
              <Paperclip aria-hidden="true" className="size-3" />
              {artifacts}
            </span>
          ) : null}
        </p>
      ) : null}
      <IconButton
        size="xs"
        label={`Dismiss “${title}”`}
        onClick={onDismiss}
        className="absolute top-1 right-1 opacity-0 focus-visible:opacity-100 group-hover:opacity-100"
      >
        <X aria-hidden="true" />
      </IconButton>
    </li>
  );
}
