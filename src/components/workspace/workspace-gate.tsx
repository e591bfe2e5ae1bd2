'use client';

import { FolderPlus } from 'lucide-react';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { toast } from 'sonner';
import { thrownInWords } from '@/common/text/error-message.pure';
import {
  Button,
  EmptyState,
  ErrorNote,
  Mono,
  PageHeading,
  PageSkeleton,
  useBusy,
  useFailure,
} from '@/src/components/kit';
import { passFocusToPage } from '@/src/components/kit/use-return-focus';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useProjectStore } from '@/src/stores/project';

/**
 * These three lists are only words for the set-up page. The folders and files themselves are made
 * by `workspaceBootstrapProject`, so a change here doesn't alter what is created.
 */
const CONFIG = '.env, .env.local';
const DIRECTORIES = 'workspace/, schedules/, goals/, outputs/, memory/';
const CORE_FILES =
  'AGENTS.md, SOUL.md, USER.md, IDENTITY.md, TOOLS.md, HEARTBEAT.md, BOOTSTRAP.md, MEMORY.md';

/**
 * `folderExists` belongs to the missing phase alone, where it decides whether the warning about an
 * existing folder is shown.
 */
type Workspace = { phase: 'checking' } | { phase: 'ready' } | { phase: 'missing'; folderExists: boolean };

/** Keeps the pages of agents' files closed until the project has its folder for them. */
export function WorkspaceGate({ children }: { children: ReactNode }) {
  const { id, name } = useProjectStore();
  // The key starts a new gate for each project, back in the checking phase. Otherwise one
  // project's "ready" would open the pages of the next before its own check is done.
  return (
    <ProjectGate key={id} id={id} name={name}>
      {children}
    </ProjectGate>
  );
}

function ProjectGate({ id, name, children }: { id: string; name: string; children: ReactNode }) {
  const [workspace, setWorkspace] = useState<Workspace>({ phase: 'checking' });
  const [error, setError] = useFailure('Project workspace');

  // Never rejects: a failed check is logged and reads as a missing workspace. The effect below can
  // therefore use its result without a catch.
  const check = useCallback(async (projectId: string): Promise<Workspace> => {
    try {
      // Outside the desktop app this is undefined, which ends as missing with `folderExists`
      // false.
      const found = await desktopApi()?.workspaceCheckProjectExists(projectId);
      if (found?.exists) return { phase: 'ready' };
      // True only for directories without a single core file: with directories and a count of 0 it
      // is true, with a count of 3 it is false.
      return { phase: 'missing', folderExists: Boolean(found?.hasDirectories && !found.coreFilesCount) };
    } catch (failure) {
      console.error('Failed to check workspace:', failure);
      return { phase: 'missing', folderExists: false };
    }
  }, []);

  useEffect(() => {
    // Without a project the phase stays at checking, but the page for choosing a project is
    // returned before the phase is looked at.
    if (!id) return;
    void check(id).then(setWorkspace);
  }, [id, check]);

  // The button that set it up is gone with its question.
  useEffect(() => {
    if (workspace.phase === 'ready') passFocusToPage();
  }, [workspace.phase]);

  const [busy, initialize] = useBusy(async () => {
    setError(null);
    try {
      await desktopApi()?.workspaceBootstrapProject(id);
      // The phase comes from a fresh check and not from the call having returned, so the pages
      // open and the toast appears only when the project is really found.
      const found = await check(id);
      setWorkspace(found);
      if (found.phase === 'ready') toast.success('Workspace initialized');
    } catch (failure) {
      console.error('Failed to initialize workspace:', failure);
      // The phase stays missing, so the button remains for another try with the reason above it.
      setError(thrownInWords(failure));
    }
  });
  // These returns come after all the hooks, which have to run in the same order on each render.
  if (!id) {
    return (
      <EmptyState isPage icon={<FolderPlus />} title="No Project Selected">
        Select a project to access the AI Agent Workspace.
      </EmptyState>
    );
  }
  if (workspace.phase === 'ready') return children;
  if (workspace.phase === 'checking') return <PageSkeleton />;

  return (
    <div className="mx-auto max-w-3xl px-8 pb-16 max-[1000px]:px-4">
      <PageHeading
        title="Initialize Workspace"
        description={`Project workspace for ${name || id} has not been set up yet.`}
      />
      <Mono className="mt-2 block break-all text-xs">~/Brimlet/projects/{id}/</Mono>
      <div className="my-5 space-y-3 rounded-lg border bg-raised p-4">
        <p className="font-medium">This will create:</p>
        <Listed title="Directories" names={DIRECTORIES} />
        <Listed title="Core Files" names={CORE_FILES} />
        <Listed title="Config" names={CONFIG} />
      </div>
      {workspace.folderExists ? (
        <p className="mb-4 text-warning">
          Directory exists but no core files found. Initializing will create all template files.
        </p>
      ) : null}
      {error ? <ErrorNote reason={error} className="mb-4" /> : null}
      <Button onClick={initialize} disabled={busy}>
        {busy ? 'Initializing...' : 'Initialize Workspace'}
      </Button>
    </div>
  );
}

function Listed({ title, names }: { title: string; names: string }) {
  return (
    <div>
      <p className="text-faint text-xs">{title}</p>
      <Mono className="text-xs leading-relaxed">{names}</Mono>
    </div>
  );
}
