'use client';

import { Boxes, ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { BucketObjects, ObjectBucket } from '@/common/records/dedicated-backend';
import { listOf } from '@/common/records/schema';
import { formatObjectSize } from '@/common/text/byte-size.pure';
import { Chip, ErrorNote, Mono, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { DedicatedCapability } from './dedicated-capability';

export { AgentAccessBadge } from './dedicated-capability';

/**
 * Each bucket becomes a row that can be opened. The whole fetch state goes to DedicatedCapability
 * as `list`, and the function given as its child turns the buckets into rows. The objects in a
 * bucket are not part of this request; a row asks for them itself once it is open.
 */
export function NeonObjectStoragePanel({ projectId }: { projectId: string }) {
  // With an empty projectId the `&&` hands the empty string on, so no path is built without a
  // project in it.
  const list = useQuarnFetch(projectId && to('/projects/:projectId/neon-storage/buckets', { projectId }), {
    reads: listOf(ObjectBucket),
  });
  return (
    <DedicatedCapability
      projectId={projectId}
      capability="storage"
      icon={Boxes}
      title="Neon Object Storage"
      label="Object Storage"
      description="An S3-compatible bucket on this project's own Neon branch — additional, snapshots with the database."
      listTitle="Buckets"
      empty="No buckets yet — created by the AI agent as part of a build when needed."
      list={list}
    >
      {(buckets) => (
        <ul className="divide-y">
          {buckets.map((bucket) => (
            <BucketRow key={bucket.id} projectId={projectId} bucket={bucket} />
          ))}
        </ul>
      )}
    </DedicatedCapability>
  );
}

/**
 * Every row keeps its own open state, so several buckets can stand open at once. The bucket's name
 * serves both as the label and as the path parameter for its objects.
 */
function BucketRow({
  projectId,
  bucket: { bucket_name: name, access_level: access },
}: {
  projectId: string;
  bucket: ObjectBucket;
}) {
  const [isOpen, setOpen] = useState(false);
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
        className="bm-focus flex w-full items-center gap-2 rounded-sm py-2 text-left text-sm"
      >
        <Chevron aria-hidden="true" className="size-3.5 text-faint" />
        <span className="flex-1 truncate">{name}</span>
        {access ? <Chip>{access}</Chip> : null}
      </button>
      {isOpen ? <Objects projectId={projectId} bucket={name} /> : null}
    </li>
  );
}

/**
 * Mounted only while its row is open, so nothing is requested for a bucket that nobody has opened.
 * Closing the row unmounts this component, and its fetch hook with it.
 */
function Objects({ projectId, bucket }: { projectId: string; bucket: string }) {
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/neon-storage/buckets/:name/objects', { projectId, name: bucket }),
    { reads: BucketObjects },
  );
  // The fallback lets the list below map over something before an answer is there. An empty array
  // alone therefore doesn't mean an empty bucket, which is why "No objects yet." also asks for
  // `data`. The error note likewise gives way when data is present.
  const objects = data?.objects ?? [];
  return (
    <div className="border-t py-2 pl-5.5 text-sm">
      {loading ? <Spinner label="Loading…" /> : null}
      {error && !data ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
      {data && objects.length === 0 ? <p className="text-muted-foreground">No objects yet.</p> : null}
      <ul>
        {objects.map(({ key, size }) => (
          <li key={key} className="flex justify-between gap-4 py-0.5">
            <Mono className="truncate" title={key}>
              {key}
            </Mono>
            <span className="shrink-0 text-muted-foreground text-xs tabular-nums">
              {formatObjectSize(size)}
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}
