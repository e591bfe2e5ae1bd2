'use client';

import { X } from 'lucide-react';
import { useState } from 'react';
import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import { connectionName } from '@/common/connections/toolkits.pure';
import { roleIdFor, roleMeta } from '@/common/tasks/roles.pure';
import { getAllUserConnections } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import ModelPicker, {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/src/components/agents/local-agent-models';
import { RoleAvatar } from '@/src/components/agents/role-avatar';
import {
  Button,
  Checkbox,
  ErrorNote,
  FoldSummary,
  IconButton,
  Input,
  Modal,
  Textarea,
} from '@/src/components/kit';
import { EnvEditor } from './env-editor';
import { ArgumentsInput, McpEditor } from './mcp-editor';
import { ReferenceEditor } from './reference-editor';
import { RoleSwitch } from './role-switch';
import { type InstalledSkills, SkillsSection, TeamSection } from './skills-section';
import { type TeamMember, wiresMcp } from './teamSettings.pure';

/** Everything about one teammate. Changes go into the team at once, and are sent when that is saved. */
export function RoleSettingsDialog({
  member,
  projectId,
  named = false,
  installed,
  onChange,
  onClose,
}: {
  /**
   * The current entry of the team. Apart from the typed name the dialog keeps no draft, so
   * whatever it shows has to come back through this prop.
   */
  member: TeamMember;
  projectId: string;
  /** Its owner gave it its name, and can change it. */
  named?: boolean;
  /** Absent while the skills of this computer aren't known. */
  installed: InstalledSkills | null;
  /**
   * Takes only the keys that change. The sections below send a key with undefined to clear a
   * setting, so a caller mustn't treat that like a key that was left out.
   */
  onChange: (changes: Partial<TeamMember>) => void;
  onClose: () => void;
}) {
  // The defaults serve the rendering alone: opening the dialog writes nothing, and a setting
  // without a value stays undefined in the team until somebody edits it.
  const { role, agent, enabled, instructions = '', references = [], mcp = [] } = member;
  // A known role shows its own label, another one its name, and a name of nothing but spaces 'New
  // subagent'. The heading therefore never stands empty while a name is being typed.
  const label = roleMeta(role)?.label ?? (role.trim() || 'New subagent');
  // As it is typed: a name that is known changes into the role's own only once it is saved.
  const [name, setName] = useState(roleMeta(role)?.label ?? role);
  // The hint under the name passes what was typed through roleIdFor first, so it can recognise a
  // built-in role behind it and then leaves out the sentence about reading everything and changing
  // no files.
  return (
    <Modal
      width="wide"
      className="max-w-[44rem]"
      keeps
      onClose={onClose}
      title={
        <span className="flex items-center gap-3">
          <RoleAvatar role={role} agentType={enabled ? agent : null} />
          {label}
        </span>
      }
      beside={
        <span className="py-1">
          <RoleSwitch label={label} enabled={enabled} onChange={(next) => onChange({ enabled: next })} />
        </span>
      }
      description={
        enabled
          ? named
            ? 'On. The manager can hand work to it.'
            : 'On. Every task in this project can call it.'
          : 'Off. Nothing will be sent to it until you switch it on.'
      }
      footer={
        <>
          <p className="mr-auto text-muted-foreground text-xs">
            Changes are kept as you make them. Save the team to apply.
          </p>
          <Button size="sm" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <div className="space-y-6">
        {named ? (
          <TeamSection
            title="Name"
            hint={
              roleMeta(roleIdFor(role))
                ? 'The manager calls it by this name.'
                : 'The manager calls it by this name. In tasks it can read everything and changes no files.'
            }
          >
            <Input
              aria-label="Name"
              placeholder="e.g. Translator"
              value={name}
              onChange={({ target }) => {
                // The field reads this state and not `role`. If the typed text happens to be a
                // known role, the heading switches to that role's label, but the characters in the
                // field stay as they were typed.
                setName(target.value);
                // The same raw text goes to the team, spaces included; nothing is trimmed or
                // looked up on the way.
                onChange({ role: target.value });
              }}
            />
          </TeamSection>
        ) : null}
        <RunsOn member={member} onChange={onChange} />
        <TeamSection title="Briefing" hint="What it should always know, whatever the task is.">
          <Textarea
            aria-label="Briefing"
            className="max-h-72"
            placeholder="e.g. Write tests first. Our customers are bakeries, not developers."
            value={instructions}
            onChange={({ target }) => onChange({ instructions: target.value || undefined })}
          />
        </TeamSection>
        <TeamSection title="References" hint="What it should look at first.">
          <ReferenceEditor references={references} onChange={(next) => onChange({ references: next })} />
        </TeamSection>
        {installed ? (
          <SkillsSection
            label={label}
            installed={installed}
            skills={member.skills ?? []}
            onChange={(skills) => onChange({ skills })}
          />
        ) : null}
        <TeamSection
          title="MCP servers"
          hint={
            wiresMcp(agent)
              ? 'Further tools that it is started with.'
              : 'This agent can’t be given servers for one run. It is told their names, and uses those that its own settings have.'
          }
        >
          <McpEditor servers={mcp} onChange={(next) => onChange({ mcp: next })} />
        </TeamSection>
        <Apps member={member} projectId={projectId} onChange={onChange} />
        <Advanced member={member} onChange={onChange} />
      </div>
    </Modal>
  );
}

/**
 * Shared by the parts below. Each sends only the keys it looks after, so they can't overwrite one
 * another's settings.
 */
interface PartProps {
  member: TeamMember;
  onChange: (changes: Partial<TeamMember>) => void;
}

const PICKER = 'max-w-full border border-input bg-raised hover:bg-raised';

/**
 * A picker knows a single string, in which agent, model and effort are packed together.
 * localAgentModelValue builds it from the member, and the three functions imported beside
 * ModelPicker take a chosen one apart again.
 */
function RunsOn({ member, onChange }: PartProps) {
  // Effort belongs to the first agent alone: the backup's string is built without it, and choosing
  // a backup doesn't store one.
  const { role, agent, model, effort, backupAgent, backupModel } = member;
  // If a chosen id names no agent, the member's present agent is kept, for the backup as well. An
  // empty model or effort is stored as undefined. Removing the backup clears its model in the same
  // change, so that no model stays behind without its agent.
  return (
    <div className="grid gap-4 sm:grid-cols-2">
      <TeamSection
        title="Runs on"
        hint={
          role === 'pm'
            ? 'Who answers in a task is chosen here, too: it holds for the whole project.'
            : 'Agent and model.'
        }
      >
        <ModelPicker
          withCloud={false}
          dropDirection="down"
          className={PICKER}
          selectedModel={localAgentModelValue(agent, model, effort)}
          onModelChange={(id) =>
            onChange({
              agent: toRoleAgent(localAgentIdFromModel(id) ?? agent),
              model: localModelFromModel(id) || undefined,
              effort: localEffortFromModel(id) || undefined,
            })
          }
        />
      </TeamSection>
      <TeamSection
        title="Steps in for it"
        hint={
          backupAgent
            ? 'When the first one can’t work.'
            : 'None chosen: another agent begins where this one isn’t ready, but a step that fails waits for you.'
        }
      >
        <span className="flex items-center gap-1">
          <ModelPicker
            withCloud={false}
            dropDirection="down"
            label="Backup agent"
            className={PICKER}
            selectedModel={backupAgent ? localAgentModelValue(backupAgent, backupModel) : ''}
            onModelChange={(id) =>
              onChange({
                backupAgent: toRoleAgent(localAgentIdFromModel(id) ?? agent),
                backupModel: localModelFromModel(id) || undefined,
              })
            }
          />
          {backupAgent ? (
            <IconButton
              size="xs"
              label="Remove the backup"
              onClick={() => onChange({ backupAgent: null, backupModel: undefined })}
            >
              <X aria-hidden="true" />
            </IconButton>
          ) : null}
        </span>
      </TeamSection>
    </div>
  );
}

/** Without a choice it may use every connected app. They belong to a project, and there may be none yet. */
function Apps({ member, projectId, onChange }: PartProps & { projectId: string }) {
  // The project is part of the key, so the connections of two projects aren't mixed up. Without a
  // project the key is null.
  const { data, error, reload } = useCloudRead(
    projectId ? `composio/connections?project=${projectId}` : null,
    () => getAllUserConnections(projectId),
    { about: { kind: 'connections', of: { projectId } } },
  );
  // Data is looked at before the error, so apps that were already read stay in place if there is
  // an error beside them. Until the first answer nothing is shown at all.
  if (!data) {
    return error ? (
      <TeamSection title="Connected apps">
        <ErrorNote reason="The connected apps couldn’t be read." onRetry={reload} />
      </TeamSection>
    ) : null;
  }
  // flatMap filters and converts in one go: a connection that isn't active or has no toolkit gives
  // an empty list and disappears. Upper case is the form in which slugs are compared and stored.
  const slugs = data.flatMap(({ status, toolkit }) =>
    status === 'ACTIVE' && toolkit ? toolkit.toUpperCase() : [],
  );
  // Apps that the member was allowed earlier are added, so a choice stays visible, and can be
  // undone, when its connection is no longer active. Slugs B, A, A with the stored choice C become
  // A, B, C.
  const connected = [...new Set([...slugs, ...(member.apps ?? [])])].sort();
  if (connected.length === 0) return null;
  // No stored list means every app, so all boxes are ticked. An empty list is something else: it
  // is a choice, and means none.
  const allowed = member.apps ?? connected;
  // With A, B and C connected and no choice made, unticking B stores A and C. Ticking B again
  // gives A, C, B, which covers everything, and the choice is dropped.
  const toggle = (slug: string) => {
    const next = allowed.includes(slug) ? allowed.filter((other) => other !== slug) : [...allowed, slug];
    // Undefined is stored in place of a full list because it also takes in apps that are connected
    // later. A written list would leave those unticked.
    onChange({ apps: connected.every((each) => next.includes(each)) ? undefined : next });
  };
  // connectionName is asked with the slug in lower case, unlike the stored form.
  return (
    <TeamSection title="Connected apps" hint="Other companies’ apps that it may use.">
      <div className="flex flex-wrap gap-x-5 gap-y-1.5">
        {connected.map((slug) => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the tick box is inside
          <label key={slug} className="flex items-center gap-2">
            <Checkbox checked={allowed.includes(slug)} onCheckedChange={() => toggle(slug)} />
            {connectionName(slug.toLowerCase())}
          </label>
        ))}
      </div>
    </TeamSection>
  );
}

function Advanced({ member: { advanced }, onChange }: PartProps) {
  // Drops the whole object once it has neither arguments nor variables, so a member whose advanced
  // settings were emptied again has none, and not an empty shell.
  const change = (next: TeamMember['advanced']) =>
    onChange({ advanced: next?.extraArgs?.length || next?.env ? next : undefined });
  // Each editor spreads the present object before its own key, or changing the arguments would
  // lose the variables and the other way round. An empty list of arguments becomes undefined
  // first.
  return (
    <details className="group">
      <FoldSummary className="font-medium">Advanced</FoldSummary>
      <div className="mt-3 space-y-4 pl-4.5">
        <TeamSection title="Arguments" hint="Added to the command line of its agent.">
          <ArgumentsInput
            label="Arguments"
            placeholder="--verbose"
            args={advanced?.extraArgs}
            onChange={(extraArgs) =>
              change({ ...advanced, extraArgs: extraArgs.length > 0 ? extraArgs : undefined })
            }
          />
        </TeamSection>
        <TeamSection title="Environment" hint="Variables that its agent is started with.">
          <EnvEditor env={advanced?.env} onChange={(env) => change({ ...advanced, env })} />
        </TeamSection>
      </div>
    </details>
  );
}
