import { flag, numeric, oneOf, text, textOr } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { type BodyFields, readNew, required, time } from '@/stand-ins/cloud/fields';
import { sendLetter } from '@/stand-ins/cloud/letters';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import { appOf } from './apps';

/** What the desktop reports about builds of mobile and desktop apps. */

const COMMON = {
  jobId: required(text()),
  status: required(oneOf('running', 'succeeded', 'failed', 'cancelled')),
  startedAt: required(time()),
  finishedAt: time(),
  error: text(),
};

const MOBILE = {
  kind: required(oneOf('build', 'publish')),
  ...COMMON,
  platform: oneOf('ios', 'android'),
  profile: text(),
  artifactUrl: text(),
  buildUrl: text(),
  channel: text(),
  updateGroupId: text(),
};

const DESKTOP = {
  kind: required(oneOf('build')),
  ...COMMON,
  target: required(oneOf('mac', 'win', 'linux')),
  artifactBytes: numeric(),
  signed: flag(),
};

function events(kind: 'mobile' | 'desktop', fields: BodyFields): CloudRoutes {
  const path = `/projects/:project/web-apps/:app/${kind}-deploy-events`;
  const row = `${kind}_build`;
  return {
    // A job reports several times; its newest word replaces the last.
    [`POST ${path}`]: (call: CloudCall) => {
      const app = appOf(call).id;
      const named = Object.entries(readNew(fields, call.body)).filter(([, value]) => value !== null);
      const event = { appId: app, ...Object.fromEntries(named) } as { appId: string; jobId: string };
      const known = call.store.first(row, { under: app, where: { 'event.jobId': event.jobId } });
      if (known) call.store.change(row, known.id, { event });
      else call.store.insert(row, app, { event });
      return created(event);
    },
    [`GET ${path}`]: (call: CloudCall) => {
      const query = { under: appOf(call).id, order: 'newest' as const, limit: call.window(20).limit };
      return { events: call.store.list(row, query).map(({ event }) => event) };
    },
  };
}

function joinWaitlist(call: CloudCall) {
  const { email, feature_label, app_name } = readNew(
    {
      feature: required(oneOf('publish-to-store')),
      feature_label: textOr(''),
      email: required(text()),
      app_name: textOr(''),
    },
    call.body,
  );
  sendLetter(
    call.cloud,
    email,
    'You are on the list',
    `We will write when ${feature_label} is ready for ${app_name}.`,
  );
  return { ok: true };
}

export const cloudBuildRoutes: CloudRoutes = {
  ...events('mobile', MOBILE),
  ...events('desktop', DESKTOP),
  'POST /feature-waitlist': joinWaitlist,
};
