'use client';

import type { ConversationMessage } from '@/common/records/conversation';
import { isFromUser } from '@/common/steps/talk.pure';
import { roleLabel } from '@/common/tasks/roles.pure';
import { RoleIcon } from '@/src/components/agents/role-icon';
import { Modal } from '@/src/components/kit';
import { timeOfDay } from './chat-message-row';
import { MessageText } from './message-text';

/** One message in full, away from the talk around it. */
export function MessageDialog({
  message,
  title,
  onClose,
}: {
  message: ConversationMessage;
  /**
   * Takes the place of the author in the heading. Only null or undefined brings the author back;
   * an empty string would stay.
   */
  title?: string;
  onClose: () => void;
}) {
  const role = roleLabel(message.agent_role);
  // Words of the person are headed "You" whatever role the record carries; all others show the
  // icon and label of their role.
  const author = isFromUser(message) ? (
    'You'
  ) : (
    <span className="flex items-center gap-2">
      <RoleIcon role={message.agent_role} size={18} />
      {role}
    </span>
  );
  return (
    <Modal title={title ?? author} description={timeOfDay(message.created_at)} width="wide" onClose={onClose}>
      <MessageText content={message.content} />
    </Modal>
  );
}
