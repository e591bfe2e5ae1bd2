/*
 * Serves the workflow page at `/quarn/workflow`, without passing it any props.
 */
import { WorkflowPage } from '@/src/components/workflow/workflow-page';

export default function Page() {
  return <WorkflowPage />;
}
