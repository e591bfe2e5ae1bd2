'use client';

import { ExternalLink, Zap } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import { CloudFunction } from '@/common/records/dedicated-backend';
import { listOf } from '@/common/records/schema';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DedicatedCapability } from './dedicated-capability';

/**
 * The fetch result goes whole to DedicatedCapability, which decides what to show around it and
 * calls the child function with the functions to list.
 */
export function CloudFunctionsPanel({ projectId }: { projectId: string }) {
  // An empty projectId is handed on as it is, so no path with a gap in it is built. The answer is
  // read as a list of CloudFunction.
  const list = useQuarnFetch(projectId && to('/projects/:projectId/neon-functions', { projectId }), {
    reads: listOf(CloudFunction),
  });
  // A function whose name is null or empty goes by its slug: { name: null, slug: 'resize' } reads
  // "resize". One without an invocation_url reads "building…" in its place. The address is plain
  // text cut to the width of the row, so its title holds the full one.
  return (
    <DedicatedCapability
      projectId={projectId}
      capability="functions"
      icon={Zap}
      title="Functions"
      label="Functions"
      description="Small Node.js HTTP handlers deployed on this project's Neon branch — DB-adjacent glue, not app hosting."
      listTitle="Deployed"
      empty="No functions deployed yet — created by the AI agent as part of a build when needed."
      list={list}
    >
      {(functions) => (
        <ul className="divide-y text-sm">
          {functions.map(({ id, name, slug, invocation_url: address }) => (
            <li key={id} className="flex items-center justify-between gap-4 py-1.5">
              <span className="shrink-0">{name || slug}</span>
              {address ? (
                <span title={address} className="flex min-w-0 items-center gap-1 text-link">
                  <span className="truncate">{address}</span>
                  <ExternalLink aria-hidden="true" className="size-3 shrink-0" />
                </span>
              ) : (
                <span className="text-faint">building…</span>
              )}
            </li>
          ))}
        </ul>
      )}
    </DedicatedCapability>
  );
}
