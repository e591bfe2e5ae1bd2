'use client';

import { ChevronDown, Hash } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { type Ref, useState } from 'react';
import type { MessageMention } from '@/common/records/mention';
import type { TaskRunner } from '@/common/records/project-task';
import { channelHref, DEFAULT_CHANNEL_NAME, fallbackChannel } from '@/src/components/common/page-links.pure';
import { putIntoChannel } from '@/src/components/composer/message-queue';
import type { ComposedMessage } from '@/src/components/composer/send-target.pure';
import { type ComposerHandle, TaskComposer } from '@/src/components/composer/task-composer';
import { sendToChannel, toRunOn } from '@/src/components/composer/task-send';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { usualChannel } from '@/src/components/conversation/usual-channel';
import {
  Button,
  ErrorNote,
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuTrigger,
  useBusy,
} from '@/src/components/kit';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';

/** Asks the project's team for something: the message goes into a channel, where the conversation goes on. */
export function ProjectComposer({
  ref,
  projectId,
  draft = `project:${projectId}`,
  placeholder = 'e.g. Add Stripe checkout to my web app and deploy it',
  about = [],
}: {
  ref?: Ref<ComposerHandle>;
  projectId: string;
  /**
   * This names the draft for TaskComposer. Composers of one project differ by prefix: for project
   * `p1` it is `project:p1` by default, and `apps:p1` from the dashboard.
   */
  draft?: string;
  placeholder?: string;
  /** What every message from here is about. */
  about?: readonly MessageMention[];
}) {
  const router = useRouter();
  // A failed read is shown below the composer but doesn’t lock it, because `post` can find a
  // channel without this list.
  const { channels, error, reload } = useProjectChannels(projectId);
  const { path: folder } = useEnsureProjectFolder(projectId);
  // These settings are what the composer shows until something else is picked here. They are not
  // copied into the message; only a choice made here is.
  const manager = usePmRunOn(projectId);
  const teammates = useTeammates(projectId, manager);
  // The id is kept and not the channel, so its name is taken from the current list.
  const [chosen, setChosen] = useState<string | null>(null);
  /** For what is sent from here; the team keeps its settings. */
  const [runOn, setRunOn] = useState<Partial<TaskRunner> | null>(null);
  // The chosen channel comes first, then the fallback, also when the chosen id is no longer in the
  // list. With no channels there may be none; the button then shows the default name, and `post`
  // looks one up.
  const channel = channels.find(({ id }) => id === chosen) ?? fallbackChannel(channels);

  // The steps wait for each other: find the channel, hand over the message, then leave the page.
  // If one of them throws, the ones after it don’t run, so a message that couldn’t be handed over
  // doesn’t take its writer away from here.
  const post = async ({ text, mentions, target }: ComposedMessage) => {
    // A message can be quicker than the list of channels.
    const { id: channelId } = channel ?? (await usualChannel(projectId));
    // `about` is added after the mentions in the text, so it goes along even if the writer named
    // nothing. `runOn` and `agentRole` are left out entirely when unset: the first needs a choice
    // made here, the second a target of the kind `project_role`.
    await putIntoChannel(sendToChannel, {
      to: 'channel',
      projectId,
      channelId,
      content: text,
      mentions: [...mentions, ...about],
      ...(runOn && { runOn: toRunOn(runOn) }),
      ...(target?.kind === 'project_role' && { agentRole: target.role }),
    });
    // This uses the id found above and not `channel`, which may still have been missing when the
    // message was sent.
    router.push(channelHref(projectId, channelId));
  };
  // While this runs, `sending` turns into the text that locks the composer; otherwise `locked` is
  // false.
  const [sending, send] = useBusy(async (message: ComposedMessage) => {
    await post(message);
  });
  return (
    <div>
      <TaskComposer
        ref={ref}
        projectId={projectId}
        folder={folder}
        teammates={teammates}
        draft={draft}
        placeholder={placeholder}
        locked={sending && 'Sending…'}
        runOn={runOn ?? manager}
        onRunOnChange={setRunOn}
        runOnNote="Your choice holds for what you send from here."
        onSend={send}
        controls={
          <Menu>
            <MenuTrigger asChild>
              <Button
                variant="ghost"
                size="xs"
                className="h-6.5 font-normal"
                title="Which conversation this starts"
              >
                <Hash aria-hidden="true" />
                <span className="max-w-40 truncate">{channel?.name ?? DEFAULT_CHANNEL_NAME}</span>
                <ChevronDown aria-hidden="true" className="text-faint" />
              </Button>
            </MenuTrigger>
            <MenuContent>
              {channels.length === 0 ? (
                <MenuItem disabled>
                  <Hash /> general — created on first send
                </MenuItem>
              ) : null}
              {channels.map(({ id, name }) => (
                <MenuCheckboxItem key={id} checked={id === channel?.id} onCheckedChange={() => setChosen(id)}>
                  <Hash /> {name}
                </MenuCheckboxItem>
              ))}
            </MenuContent>
          </Menu>
        }
      />
      {error ? <ErrorNote className="mt-2" reason={error} onRetry={reload} /> : null}
    </div>
  );
}
