'use client';

import { Cpu, FolderOpen, Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { LocalAgents } from '@/common/agents/detection';
import { updateProjectSettings } from '@/src/actions/projects';
import ModelPicker, {
  isLocalAgentModel,
  localAgentIdFromModel,
} from '@/src/components/agents/local-agent-models';
import { isAgentReady } from '@/src/components/agents/use-local-agents';
import { Button, ErrorNote, Mono, Tabs, TabsContent, TabsList, TabsTrigger } from '@/src/components/kit';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { AgentSkills } from './agent-skills';
import { CodeEditorPanel } from './code-editor-panel';

export const DEFAULT_AGENT = 'Default Computer Use Agent';

/** The agent that does a project's tasks when no specialist is named: its model, its files and its skills. */
export function DefaultAgentPanel({ projectId }: { projectId: string }) {
  // The project's id is all that the tabs share: the model is kept in the project's settings, the
  // files are rooted in the folder named after the id, and the skills are looked up by it.
  return (
    <Tabs defaultValue="model" className="flex h-full flex-col">
      <header className="flex items-center gap-3 px-6 pt-5 pb-3">
        {/* biome-ignore lint/performance/noImgElement: a small file of this page server */}
        <img src="/assets/brimlet-no-bg.png" alt="Default Agent" width={40} height={40} />
        <div>
          <h2 className="font-semibold text-lg">{DEFAULT_AGENT}</h2>
          <p className="text-muted-foreground">Project-wide default model, behaviour and skills</p>
        </div>
      </header>
      <TabsList className="mx-6">
        <TabsTrigger value="model">
          <Cpu aria-hidden="true" />
          Model
        </TabsTrigger>
        <TabsTrigger value="files">
          <FolderOpen aria-hidden="true" />
          Files
        </TabsTrigger>
        <TabsTrigger value="skills">
          <Sparkles aria-hidden="true" />
          Skills
        </TabsTrigger>
      </TabsList>
      <TabsContent value="model" className="overflow-y-auto px-6 py-5">
        <DefaultModel projectId={projectId} />
      </TabsContent>
      <TabsContent value="files">
        <CodeEditorPanel rootPath={`~/Brimlet/projects/${projectId}`} />
      </TabsContent>
      <TabsContent value="skills" className="overflow-y-auto">
        <AgentSkills projectId={projectId} name="This agent" />
      </TabsContent>
    </Tabs>
  );
}

/**
 * How long "Saved" stays on screen before the phase returns to idle.
 */
const SAVED_MS = 2000;

/**
 * Keeps two values apart: current is the default that the project store holds, model is what the
 * picker shows. Saving carries model to the server and then to the store, and a change of the
 * store flows back into the picker.
 */
function DefaultModel({ projectId }: { projectId: string }) {
  const { default_model: current, updateProjectStore } = useProjectStore();
  const [model, setModel] = useState(current ?? '');
  const [phase, setPhase] = useState<'idle' | 'saving' | 'saved' | 'failed'>('idle');
  // Follows the store, whether the new default came from saving here or from useDroppedDefault
  // taking it back. A choice that wasn't saved yet is replaced then. Null becomes an empty string,
  // the picker's value for no choice.
  useEffect(() => setModel(current ?? ''), [current]);
  useEffect(() => {
    // A failure has no timer, so its note stays until the next attempt to save.
    if (phase !== 'saved') return;
    const timer = setTimeout(() => setPhase('idle'), SAVED_MS);
    // Leaving the phase or the page stops the timer. Without this, saving again within the two
    // seconds would let the old timer turn "saving" into "idle" too early.
    return () => clearTimeout(timer);
  }, [phase]);
  // Its check runs while this component is mounted, and a dropped default reaches the picker
  // through the store.
  useDroppedDefault(projectId);

  const save = async () => {
    setPhase('saving');
    // One object serves the server and the store, so the two get the same values. An empty choice
    // is saved as null.
    const changes = { default_provider: 'openrouter', default_model: model || null };
    try {
      await updateProjectSettings(projectId, changes);
      // The store changes only after the server took the settings. This makes current equal to
      // model, which switches the button off again.
      updateProjectStore(changes);
      setPhase('saved');
    } catch (error) {
      // The store still has the old default and the picker the new choice, so pressing the button
      // again repeats the same save.
      console.error('Failed to save project default model:', error);
      setPhase('failed');
    }
  };

  // The button compares the choice with the stored default, counting null as empty: with no
  // default and nothing chosen both sides are '' and there is nothing to save.
  return (
    <div className="max-w-xl space-y-5">
      <p className="rounded-lg bg-muted px-4 py-3 text-muted-foreground">
        This model will be used for all tasks in this project unless overridden when creating a task. Every
        task creation form lets you pick a different model at runtime.
      </p>
      <div>
        <p className="mb-1.5 font-medium">Default Model</p>
        <ModelPicker
          selectedModel={model}
          onModelChange={setModel}
          dropDirection="down"
          className="border border-input bg-raised hover:bg-raised"
          label="Default Model"
        />
      </div>
      <div className="flex items-center gap-3">
        <Button size="sm" disabled={phase === 'saving' || model === (current ?? '')} onClick={save}>
          {phase === 'saving' ? 'Saving...' : 'Save Default'}
        </Button>
        {phase === 'saved' ? (
          <span role="status" className="text-success">
            Saved
          </span>
        ) : null}
      </div>
      {phase === 'failed' ? <ErrorNote reason="The default model couldn’t be saved. Try again." /> : null}
      {current ? (
        <p className="text-muted-foreground">
          Current default: <Mono>{current}</Mono>
        </p>
      ) : null}
    </div>
  );
}

/** Whether an agent can't run, here or on another computer of the account. Nobody knows while that doesn't answer. */
function isLost({ agents, registryUnavailable }: LocalAgents, agentId: string | null): boolean {
  // Finds nothing for a null id or for an agent that isn't in the list. Neither counts as lost.
  const agent = agents.find((one) => one.agentId === agentId);
  // Each condition has to hold: the registry answered, the agent is listed, it isn't connected,
  // and it isn't ready on this computer either. An agent with another status that is ready here is
  // thus kept.
  return !registryUnavailable && agent !== undefined && agent.status !== 'connected' && !isAgentReady(agent);
}

/**
 * No task may start on an agent that can't run: a default that is no longer connected is taken back. It may be on another
 * computer of the account, whose default it stays.
 */
function useDroppedDefault(projectId: string): void {
  const { default_model: model, updateProjectStore } = useProjectStore();
  // Null when the default is no local agent. The path below is then null as well, and isLost
  // answers false, so such a default is left alone.
  const agentId = isLocalAgentModel(model) ? (localAgentIdFromModel(model) ?? null) : null;
  const { data } = useQuarnFetch(agentId && '/local-agents');
  // Only a suspicion, drawn from an answer that may be old. While there is no data it is false,
  // and when it is true the effect asks again before it changes anything.
  const seemsLost = data !== null && isLost(data, agentId);
  useEffect(() => {
    if (!seemsLost) return;
    // Set by the cleanup when the default or the project changes or the component goes away. An
    // answer that arrives afterwards is about the former agent and must not erase the newer
    // default.
    let isOver = false;
    const drop = async () => {
      // The default may be news from another computer, which the agents known here are older than.
      const { data: now } = await askDaemon({ path: '/local-agents' });
      // Without an answer, or when the fresh list shows the agent as usable, the default stays.
      if (isOver || !now || !isLost(now, agentId)) return;
      const none = { default_provider: null, default_model: null };
      // The store comes first here, unlike in save, so this page stops offering the agent at once.
      // That changes agentId and ends this effect, but isOver was already checked, so the write to
      // the server still goes out.
      updateProjectStore(none);
      await updateProjectSettings(projectId, none);
    };
    // An effect can't await its work, so a rejection has to be caught here or it would go
    // unhandled.
    drop().catch((error) => console.error('Failed to save project default model:', error));
    return () => {
      isOver = true;
    };
  }, [seemsLost, agentId, projectId, updateProjectStore]);
}
