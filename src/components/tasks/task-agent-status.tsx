'use client';

import { useRouter } from 'next/navigation';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { ROLE_AGENTS } from '@/common/agents/agent-ids.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import {
  Button,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
  Spinner,
  StatusDot,
} from '@/src/components/kit';

/** Which agents of this computer can work, and the way to connect one. */
export function TaskAgentStatus() {
  // Until `resolved` is true an empty `connected` means nothing, so the button shows a spinner
  // first. Otherwise it would ask for an agent to be connected before it is known whether there is
  // one.
  const { resolved, connected, defaultAgent, get } = useLocalAgents();
  // `dialog` is rendered next to the menu and not inside its content, so it does not go away when
  // choosing an item closes the menu.
  const { setUp, dialog } = useAgentSetup();
  const router = useRouter();
  // The default agent counts only if it is connected; otherwise the first connected one takes its
  // place. With three connected, the button names one and adds "+2". With none this is undefined,
  // and the button asks for a connection.
  const shown = connected.find(({ agentId }) => agentId === defaultAgent) ?? connected[0];

  return (
    <>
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
            // The menu lists the agents of `ROLE_AGENTS` whether connected or not, and the word at
            // the end tells how far each one is: "Connected", "Connect" when it is installed only,
            // and "Set up" when it is not installed or `get` knows nothing of it.
            const isConnected = connected.some((agent) => agent.agentId === agentId);
            // A row calls `setUp` with its own id, for a connected agent too. The item further
            // down calls it without an id, for somebody who has not decided.
            return (
              <MenuItem key={agentId} onSelect={() => setUp(agentId)}>
                <AgentMark agent={agentId} size={16} />
                {roleAgentName(agentId)}
                <span className="ml-auto pl-4 text-faint text-xs">
                  {isConnected ? 'Connected' : get(agentId)?.installed ? 'Connect' : 'Set up'}
                </span>
              </MenuItem>
            );
          })}
          <MenuSeparator />
          <MenuItem onSelect={() => setUp()}>Help me choose…</MenuItem>
          <MenuItem onSelect={() => router.push('/quarn/agents')}>Your agents…</MenuItem>
        </MenuContent>
      </Menu>
      {dialog}
    </>
  );
}
