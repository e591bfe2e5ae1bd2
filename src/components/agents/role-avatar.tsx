/*
 * Draws a teammate as a rounded box with the role's icon and, if an agent type is given, that
 * agent's mark over the lower right corner. The size picks one row of SIZES, which sets box, icon
 * and mark together; the role's label becomes the tooltip.
 */
import { roleMeta } from '@/common/tasks/roles.pure';
import { cn } from '@/src/components/kit';
import { AgentMark } from './agent-mark';
import { RoleIcon } from './role-icon';

/**
 * The keys are also the values that the size prop accepts, so a row added here widens the prop by
 * itself.
 */
const SIZES = {
  sm: { box: 'size-5 rounded-[5px]', icon: 12, mark: 9 },
  md: { box: 'size-9 rounded-md', icon: 18, mark: 13 },
};

/** A teammate: its role, and in the corner the agent that plays it. */
export function RoleAvatar({
  role,
  agentType,
  size = 'md',
  className,
}: {
  role?: string | null;
  /** None shows the role alone. */
  agentType?: string | null;
  size?: keyof typeof SIZES;
  className?: string;
}) {
  const { box, icon, mark } = SIZES[size];
  return (
    <span
      title={roleMeta(role)?.label}
      className={cn(
        'relative grid shrink-0 place-items-center bg-muted text-muted-foreground',
        box,
        className,
      )}
    >
      <RoleIcon role={role} size={icon} />
      {agentType ? (
        <span className="-right-1 -bottom-1 absolute rounded-[4px] bg-raised p-px">
          <AgentMark agent={agentType} size={mark} />
        </span>
      ) : null}
    </span>
  );
}
