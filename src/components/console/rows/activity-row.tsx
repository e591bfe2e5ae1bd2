/*
 * Draws one background operation as a row: what it is, how it stands and, while it is live, how
 * far it has come. Two tables turn the kind and the status into icons, words and colours. They are
 * keyed by the types of the payload, so a new kind or status fails the type check until it has an
 * entry. The row keeps no state and leaves opening to its caller.
 */
import {
  ArrowUpRight,
  CircleCheck,
  CircleMinus,
  CloudUpload,
  LoaderCircle,
  type LucideIcon,
  Package,
  RefreshCw,
  Settings,
  ShieldCheck,
  TriangleAlert,
} from 'lucide-react';
import type { CommandActivity } from '@/common/daemon/console';
import { isLiveActivity } from '@/src/components/console/guidance.pure';
import { cn, IconButton } from '@/src/components/kit';
import { RowFrame, type Variant } from './marks';

const KIND: Record<CommandActivity['kind'], LucideIcon> = {
  build: Package,
  deploy: CloudUpload,
  publish: CloudUpload,
  setup: Settings,
  sync: RefreshCw,
  verify: ShieldCheck,
};

/**
 * `tone` colours both the icon of the kind and the status line. Queued and running differ in their
 * label alone.
 */
const STATUS: Record<CommandActivity['status'], { label: string; icon: LucideIcon; tone: string }> = {
  queued: { label: 'Queued', icon: LoaderCircle, tone: 'text-link' },
  running: { label: 'In progress', icon: LoaderCircle, tone: 'text-link' },
  succeeded: { label: 'Done', icon: CircleCheck, tone: 'text-success' },
  failed: { label: 'Needs review', icon: TriangleAlert, tone: 'text-danger' },
  cancelled: { label: 'Cancelled', icon: CircleMinus, tone: 'text-faint' },
};

/** One background operation: a build, a deploy, a check. */
export function ActivityRow({
  activity,
  variant = 'notch',
  onOpen,
}: {
  activity: CommandActivity;
  variant?: Variant;
  /**
   * Without it the row has no arrow, so leave it out when there is nothing to open.
   */
  onOpen?: () => void;
}) {
  const Icon = KIND[activity.kind];
  const { label, icon: StatusIcon, tone } = STATUS[activity.status];
  const live = isLiveActivity(activity);
  const failed = activity.status === 'failed';
  // The error goes before the detail whatever the status is; the status decides just the colour of
  // the text.
  const words = activity.error || activity.detail;
  // Progress is a fraction of 1, so 0.426 becomes 43. Null means that none was given, while 0 is a
  // real value that draws an empty bar, which is why the bar is checked against null.
  const percent = typeof activity.progress === 'number' ? Math.round(activity.progress * 100) : null;
  // The arrow is named after the task if its title is known. The app's name stands in only when
  // there is no task id, since the arrow would otherwise promise the app and open a task; "related
  // task" is what remains.
  return (
    <RowFrame
      variant={variant}
      icon={<Icon aria-hidden="true" className={cn('size-4', tone)} />}
      trailing={
        onOpen ? (
          <IconButton
            size="xs"
            className="rounded-full"
            label={`Open ${activity.taskTitle || (!activity.taskId && activity.appName) || 'related task'}`}
            title={activity.taskId ? 'Open task' : 'Open app'}
            onClick={onOpen}
          >
            <ArrowUpRight />
          </IconButton>
        ) : null
      }
    >
      <p className="truncate font-medium">{activity.title}</p>
      <p className={cn('mt-0.5 flex items-center gap-1 text-xs', tone)}>
        <StatusIcon aria-hidden="true" className={cn('size-3', live && 'animate-spin')} />
        {label}
        {activity.appName ? <span className="text-faint"> · {activity.appName}</span> : null}
      </p>
      {words ? (
        <p className={cn('mt-1 line-clamp-2 text-xs', failed ? 'text-danger' : 'text-muted-foreground')}>
          {words}
        </p>
      ) : null}
      {live && percent !== null ? (
        <div
          role="progressbar"
          aria-valuenow={percent}
          aria-valuemin={0}
          aria-valuemax={100}
          aria-label={`${percent}% complete`}
          className="mt-1.5 h-1 overflow-hidden rounded-full bg-secondary"
        >
          <div className="h-full bg-primary transition-[width]" style={{ width: `${percent}%` }} />
        </div>
      ) : null}
    </RowFrame>
  );
}
