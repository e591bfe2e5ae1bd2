/*
 * Serves the approval HUD at `/approval-hud`, without passing it any props.
 */
import { ApprovalHud } from '@/src/components/approvals/approval-hud';

export default function ApprovalHudPage() {
  return <ApprovalHud />;
}
