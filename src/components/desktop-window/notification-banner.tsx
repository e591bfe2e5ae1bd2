import { BrimletMark } from '@/src/components/kit/brand';
import { FloatingCard } from './floating-card';

/** One notice in a window that can't be focused: nothing to press, gone by itself. */
export function NotificationBanner({ title, body }: { title: string; body: string }) {
  return (
    <FloatingCard fill className="flex items-center px-4">
      <div role="status" className="flex min-w-0 items-start gap-3">
        <BrimletMark size={32} className="mt-0.5 shrink-0" />
        <div className="min-w-0">
          <h1 className="truncate font-semibold text-base">{title || 'Brimlet'}</h1>
          {body ? <p className="mt-0.5 line-clamp-3 text-muted-foreground text-sm">{body}</p> : null}
        </div>
      </div>
    </FloatingCard>
  );
}
