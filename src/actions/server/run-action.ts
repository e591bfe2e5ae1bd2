import type { NextRequest } from 'next/server';
import { messageOf } from '@/common/text/error-message.pure';
import { CloudError } from '@/src/actions/cloud-error';
import { ACTIONS } from './registry';

type Action = (...args: unknown[]) => Promise<unknown>;

function find(name: string): Action | undefined {
  const [family = '', action = ''] = name.split('.');
  if (!Object.hasOwn(ACTIONS, family)) return undefined;
  const members = ACTIONS[family as keyof typeof ACTIONS] as unknown as Record<string, Action>;
  return Object.hasOwn(members, action) && typeof members[action] === 'function'
    ? members[action]
    : undefined;
}

/** Only pages of this server may act for the signed-in user. A request that doesn't say where it is from is refused. */
export const fromOwnPage = (request: Pick<NextRequest, 'headers'>): boolean =>
  request.headers.get('sec-fetch-site') === 'same-origin';

/** Runs one action for a page and carries its result, or its failure with the words for the user. */
export async function runAction(
  request: NextRequest,
  { params }: { params: Promise<{ name: string }> },
): Promise<Response> {
  if (!fromOwnPage(request) || !request.headers.get('content-type')?.startsWith('application/json')) {
    return Response.json({ error: { message: 'Only Brimlet’s own pages can do this.' } }, { status: 403 });
  }
  const { name } = await params;
  const action = find(name);
  if (!action) return Response.json({ error: { message: `There is no action “${name}”.` } }, { status: 404 });
  try {
    const args = ((await request.json()) as unknown[]).map((value) => value ?? undefined);
    return Response.json({ result: (await action(...args)) ?? null });
  } catch (error) {
    const { message, status, code } =
      error instanceof CloudError ? error : new CloudError(messageOf(error) || 'The request failed.');
    return Response.json({ error: { message, status, code } });
  }
}
