'use client';

import Link from 'next/link';
import type { AppRecord } from '@/common/records/app';
import { CloudError } from '@/src/actions/cloud-error';
import { loadChannelMessages } from '@/src/actions/project-channels';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { channelAppHref, fallbackChannel } from '@/src/components/common/page-links.pure';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { Button, EmptyState } from '@/src/components/kit';

/** So far back a request is looked for. */
const LAST_MESSAGES = 50;

/** Before anything was said on an app's page: what the team was already asked for it, or else what it should do. */
export function FirstWords({ projectId, app }: { projectId: string; app: AppRecord }) {
  // The channels come first: until they are there no channel can be picked, and without one the
  // read below has no key.
  const { channels, loading } = useProjectChannels(projectId);
  const channel = fallbackChannel(channels);
  // The key holds both ids, so another channel or another app is another read. It is null without
  // a channel, and the `channel!` inside relies on nothing being read then.
  const request = useCloudRead(
    channel ? `app-request ${channel.id} ${app.id}` : null,
    async () => {
      const { data, error, status } = await loadChannelMessages(projectId, channel!.id, {
        limit: LAST_MESSAGES,
      });
      // The action hands a failure back as a value. Throwing it makes the read itself fail, rather
      // than pass for a channel without a request.
      if (!data) throw new CloudError(error, status);
      // The last match wins, so of two requests for this app the later one is quoted. It has to be
      // written by a person and mention the app by its id; the name in the text alone doesn't
      // count.
      const at = data.data.findLastIndex(
        ({ authorKind, mentions }) =>
          authorKind === 'user' && mentions.some(({ type, value }) => type === 'app' && value === app.id),
      );
      // Takes the list as running from old to new. With a request at 0, an agent at 1 and a new
      // request at 2, `at` is 2 and nothing follows, so it is unanswered. An agent's message
      // counts whatever it is about. Without a match `at` is -1 and the whole list is searched,
      // but the next line drops the result.
      const isAnswered = data.data.slice(at + 1).some(({ authorKind }) => authorKind === 'agent');
      return at < 0 ? null : { text: data.data[at]!.content, isAnswered };
    },
    { about: { kind: 'talk', of: { projectId, channelId: channel?.id } } },
  );
  // Shows nothing until both reads are through, or the general question would flash up before an
  // existing request takes its place.
  if (loading || request.loading) return null;
  const icon = <AppTypeIcon type={app.type} framework={app.framework} />;
  // An app that has a description is asked what comes next and sees it quoted; one without is
  // asked what it should do.
  if (!channel || !request.data) {
    return (
      <EmptyState
        icon={icon}
        title={app.description ? `What comes next for ${app.name}?` : `What should ${app.name} do?`}
      >
        {app.description ? <Quoted text={app.description} /> : null}
        Say it in your own words. Your agent works on the app here, and you see the result beside the
        conversation.
      </EmptyState>
    );
  }
  return (
    <EmptyState
      icon={icon}
      title={`Asked for in #${channel.name}`}
      action={
        <Button asChild size="sm" variant="outline">
          <Link href={channelAppHref(projectId, channel.id, app.id, app.name, app.type)}>
            {request.data.isAnswered ? 'See the answer' : 'See how it goes'}
          </Link>
        </Button>
      }
    >
      <Quoted text={request.data.text} />
    </EmptyState>
  );
}

/**
 * Keeps the line breaks of what was written, but cuts it off after six lines, so that a long
 * request doesn't fill the page.
 */
const Quoted = ({ text }: { text: string }) => (
  <p className="mb-2 line-clamp-6 whitespace-pre-wrap break-words">“{text}”</p>
);
