/*
 * Turns loosely typed parameters into desktop notices and message boxes, and reports back what the
 * user chose. Notices and alerts are also repeated on the HUD through the showOnHud function that
 * the caller supplies; the input dialog is not. Missing texts get defaults, and an unknown urgency
 * or box type falls back to "normal" or "info" instead of failing.
 */
import { paramTextOr } from './params.pure';
import { showBox, showNotice, type Urgency } from './platform/desktop-services';
import type { CapabilityModule, ShowOnHud } from './types';

const URGENCIES: readonly string[] = ['normal', 'critical', 'low'] satisfies Urgency[];
const BOX_TYPES = ['info', 'warning', 'error', 'question'] as const;

/** Words to the user through the desktop itself. */
export function notifications(showOnHud: ShowOnHud) {
  const tellOnHud = (title: string, text: string) =>
    showOnHud({ type: 'message', text: text ? `${title}: ${text}` : title, source: 'system' });

  return {
    async showNotification(params) {
      const title = paramTextOr(params.title, '');
      const body = paramTextOr(params.body, '');
      const urgency = paramTextOr(params.urgency, 'normal');
      // Comes before the notice and doesn't depend on it, so the words reach the HUD even when the
      // desktop reports that it can't show them.
      tellOnHud(title, body);
      const shown = showNotice({
        title,
        body,
        urgency: URGENCIES.includes(urgency) ? (urgency as Urgency) : 'normal',
      });
      return shown
        ? { success: true, title }
        : { success: false, error: 'Notifications not supported on this system' };
    },

    async showAlert(params) {
      const title = paramTextOr(params.title, 'Alert');
      const message = paramTextOr(params.message, '');
      const buttons = Array.isArray(params.buttons) ? params.buttons.map(String) : ['OK'];
      tellOnHud(title, message);
      // With "Yes" and "No" the cancelId is 1, so closing the box counts as "No". With "Delete"
      // and "Keep" it is -1, which has no label and is answered as "unknown". A lone button has
      // index 0 and is also what closing gives.
      const clickedButton = await showBox({
        type: BOX_TYPES.find((type) => type === params.type) ?? 'info',
        title,
        message,
        buttons,
        defaultId: 0,
        // Closing the box chooses none of several buttons, unless one of them means just that.
        cancelId: buttons.length > 1 ? buttons.findIndex((label) => /^(cancel|no)$/i.test(label)) : 0,
        noLink: true,
      });
      return { clickedButton, buttonLabel: buttons[clickedButton] ?? 'unknown' };
    },

    /** The system's boxes have no text field, so there is only the value to accept. */
    async showInputDialog(params) {
      const defaultValue = paramTextOr(params.defaultValue, '');
      // Only the first button, "OK", confirms. Closing the box gives 1, the same as "Cancel", and
      // the value is then null, which keeps a refusal apart from an accepted empty default.
      const confirmed =
        (await showBox({
          type: 'question',
          title: paramTextOr(params.title, 'Input'),
          message: `${paramTextOr(params.message, '')}\n\nDefault value: ${defaultValue}`,
          buttons: ['OK', 'Cancel'],
          defaultId: 0,
          cancelId: 1,
          noLink: true,
        })) === 0;
      return { confirmed, value: confirmed ? defaultValue : null };
    },
  } satisfies CapabilityModule;
}
