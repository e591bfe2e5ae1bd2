import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { BrimletMark } from '@/src/components/kit/brand';

/** One notice in a window that can't be focused: nothing to press, gone by itself. */
export function NotificationBanner({ title, body }: { title: string; body: string }) {
  return (
    <FloatingCard fill className="flex items-center gap-3 px-4">
      <BrimletMark size={32} className="shrink-0 self-start translate-y-5" />
      <div role="status" className="min-w-0 flex-1">
        <h1 className="truncate font-semibold text-base">{title || 'Brimlet'}</h1>
        {body ? <p className="mt-0.5 line-clamp-3 text-muted-foreground text-sm">{body}</p> : null}
      </div>
    </FloatingCard>
  );
}
