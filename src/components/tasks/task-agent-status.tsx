'use client';

import { roleAgentName } from '@/common/agents/agent-catalogue';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useAgentSetup, useLocalAgents } from '@/src/components/agents/use-local-agents';
import {
  Button,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuTrigger,
  Spinner,
  StatusDot,
} from '@/src/components/kit';

/** Which agents of this computer can work, and the way to connect one. */
export function TaskAgentStatus({ onConnected }: { onConnected?: () => void }) {
  const { resolved, connected, defaultAgent, get, refresh } = useLocalAgents();
  const setUp = useAgentSetup();
  const shown = connected.find(({ agentId }) => agentId === defaultAgent) ?? connected[0];

  const connect = async (agentId: string) => {
    if (!(await setUp(get(agentId), agentId))) return;
    refresh();
    onConnected?.();
  };
  return (
    <Menu>
      <MenuTrigger asChild>
        <Button variant="ghost" size="xs" className="h-6.5" title="Choose which agent runs this work">
          {!resolved ? (
            <Spinner label="Checking" className="text-xs [&_svg]:size-3" />
          ) : shown ? (
            <>
              <StatusDot status="success" size={6} />
              <AgentMark agent={shown.agentId} size={13} />
              <span className="@max-3xl:sr-only">{roleAgentName(shown.agentId)}</span>
              {connected.length > 1 ? <span className="text-faint">+{connected.length - 1}</span> : null}
            </>
          ) : (
            <span className="text-warning">Connect an agent</span>
          )}
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuLabel>Agents on this computer</MenuLabel>
        {ROLE_AGENTS.map((agentId) => {
          const isConnected = connected.some((agent) => agent.agentId === agentId);
          return (
            <MenuItem key={agentId} disabled={isConnected} onSelect={() => connect(agentId)}>
              <AgentMark agent={agentId} size={16} />
              {roleAgentName(agentId)}
              <span className="ml-auto pl-4 text-faint text-xs">
                {isConnected ? 'Connected' : get(agentId)?.installed ? 'Connect' : 'Set up'}
              </span>
            </MenuItem>
          );
        })}
      </MenuContent>
    </Menu>
  );
}
