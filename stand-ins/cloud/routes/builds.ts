import type { Call } from '@/stand-ins/cloud/call';
import { type Fields, flag, number, oneOf, readNew, text, time } from '@/stand-ins/cloud/fields';
import { sendLetter } from '@/stand-ins/cloud/letters';
import { created } from '@/stand-ins/cloud/reply';
import type { Routes } from '@/stand-ins/cloud/router';
import { appOf } from './apps';

/** What the desktop reports about builds of mobile and desktop apps. */

const COMMON: Fields = {
  jobId: text({ required: true }),
  status: oneOf(['running', 'succeeded', 'failed', 'cancelled'], { required: true }),
  startedAt: time({ required: true }),
  finishedAt: time(),
  error: text(),
};

const MOBILE: Fields = {
  kind: oneOf(['build', 'publish'], { required: true }),
  ...COMMON,
  platform: oneOf(['ios', 'android']),
  profile: text(),
  artifactUrl: text(),
  buildUrl: text(),
  channel: text(),
  updateGroupId: text(),
};

const DESKTOP: Fields = {
  kind: oneOf(['build'], { required: true }),
  ...COMMON,
  target: oneOf(['mac', 'win', 'linux'], { required: true }),
  artifactBytes: number(),
  signed: flag({ initial: false }),
};

function events(kind: 'mobile' | 'desktop', fields: Fields): Routes {
  const path = `/projects/:project/web-apps/:app/${kind}-deploy-events`;
  const row = `${kind}_build`;
  return {
    // A job reports several times; its newest word replaces the last.
    [`POST ${path}`]: (call: Call) => {
      const app = appOf(call).id;
      const named = Object.entries(readNew(fields, call.body)).filter(([, value]) => value !== null);
      const event = { appId: app, ...Object.fromEntries(named) } as { appId: string; jobId: string };
      const known = call.store.first(row, { under: app, where: { 'event.jobId': event.jobId } });
      if (known) call.store.change(row, known.id, { event });
      else call.store.insert(row, app, { event });
      return created(event);
    },
    [`GET ${path}`]: (call: Call) => {
      const query = { under: appOf(call).id, order: 'newest' as const, limit: call.window(20).limit };
      return { events: call.store.list(row, query).map(({ event }) => event) };
    },
  };
}

function joinWaitlist(call: Call) {
  const { email, feature_label, app_name } = readNew(
    {
      feature: oneOf(['publish-to-store'], { required: true }),
      feature_label: text({ initial: '' }),
      email: text({ required: true }),
      app_name: text({ initial: '' }),
    },
    call.body,
  ) as Record<string, string>;
  sendLetter(
    call.cloud,
    email!,
    'You are on the list',
    `We will write when ${feature_label} is ready for ${app_name}.`,
  );
  return { ok: true };
}

export const buildRoutes: Routes = {
  ...events('mobile', MOBILE),
  ...events('desktop', DESKTOP),
  'POST /feature-waitlist': joinWaitlist,
};
