import { AGENTS } from '@/common/agents/agent-catalogue';
import { toDetectorId } from '@/common/agents/agent-ids.pure';
import { cn } from '@/src/components/kit/cn';

/** The logo of an agent tool; takes either spelling of its id. */
export function AgentMark({
  agent,
  size = 16,
  className,
}: {
  agent: string;
  size?: number;
  className?: string;
}) {
  const entry = AGENTS[toDetectorId(agent)];
  if (!entry) return null;
  const look = { width: size, height: size, draggable: false };
  const shape = cn('shrink-0 rounded-[22%] object-contain', className);
  return (
    <>
      {/* biome-ignore-start lint/performance/noImgElement: small files of this page server */}
      <img alt="" src={entry.icon} {...look} className={cn(shape, entry.iconDark && 'dark:hidden')} />
      {entry.iconDark ? (
        <img alt="" src={entry.iconDark} {...look} className={cn(shape, 'hidden dark:block')} />
      ) : null}
      {/* biome-ignore-end lint/performance/noImgElement: small files of this page server */}
    </>
  );
}
