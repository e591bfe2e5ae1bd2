/*
 * Lets a test steer and inspect the server over HTTP: it plants faults, reads recorded requests
 * and letters, closes bridge connections, adds examples to an account and empties the state. The
 * handlers keep nothing of their own and work on call.cloud and call.store, so their effects reach
 * the other routes of the same cloud. Each route is wrapped by control, which gives them all the
 * same access flags.
 */
import { anything, flag, numeric, text } from '@/common/records/schema';
import { findUser } from '@/stand-ins/cloud/accounts';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { addExamples } from '@/stand-ins/cloud/demo';
import { notFound } from '@/stand-ins/cloud/failure';
import type { Fault } from '@/stand-ins/cloud/faults';
import { readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoute, CloudRoutes } from '@/stand-ins/cloud/router';

/** Controls for tests and development. They show mail and can empty the database, so a setting switches them on. */

const control = (answer: (call: CloudCall) => unknown): CloudRoute => ({
  open: true,
  ownPages: true,
  answer,
});

function addFault(call: CloudCall) {
  const fields = readNew(
    {
      method: text(),
      path: required(text()),
      status: numeric(),
      body: anything(),
      delayMs: numeric(),
      drop: flag(),
      carriesOut: flag(),
      times: numeric(),
    },
    call.body,
  );
  // Null fields are dropped, but 0 and false stay: method null, path "/x", status 503 and times 0
  // become a fault with path, status and times.
  const named = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
  return created(call.cloud.faults.add(named as Omit<Fault, 'id'>));
}

async function seed(call: CloudCall) {
  // The account has to exist already, because seeding does not open one; after a reset it must be
  // opened again first.
  const { email } = readNew({ email: required(text()) }, call.body);
  const user = findUser(call.store, email);
  if (!user) throw notFound('account');
  return { created: await addExamples(call.cloud, user) };
}

function reset(call: CloudCall) {
  // Nothing narrows these calls: closeWith gets no device and remove gets no fault id, unlike in
  // the routes below, which can pass one.
  call.cloud.bridge.closeWith(1012);
  call.store.clear();
  call.cloud.faults.remove();
  call.cloud.requests.clear();
  return { ok: true };
}

export const cloudDevelopmentRoutes: CloudRoutes = {
  'GET /__dev/requests': control((call) =>
    call.cloud.requests.list({ after: call.askedNumber('after', 0), path: call.asked('path') }),
  ),
  'POST /__dev/faults': control(addFault),
  'DELETE /__dev/faults': control((call) => ({ deleted: call.cloud.faults.remove(call.asked('id')) })),
  'GET /__dev/mail': control((call) =>
    call.store
      .list('letter')
      .map(({ created_at: at, to, subject, text, links }) => ({ at, to, subject, text, links })),
  ),
  'POST /__dev/bridge/close': control((call) => {
    // A null device id becomes undefined, so closeWith sees the argument as left out.
    const { deviceId, code } = readNew({ deviceId: text(), code: required(numeric()) }, call.body);
    return { closed: call.cloud.bridge.closeWith(code, deviceId ?? undefined) };
  }),
  'POST /__dev/seed': control(seed),
  'POST /__dev/reset': control(reset),
};
