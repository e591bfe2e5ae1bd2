/**
 * Ctrl+Z takes back a stretch of what was typed. React repeats the text of a large field in its markup with each letter, where
 * nobody reads it, and that would end the stretch: only the last letter went.
 */
export function keepTypingTogether(): () => void {
  const leaveMarkup = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLTextAreaElement)) return;
    Object.defineProperty(target, 'defaultValue', { value: '', writable: true, configurable: true });
  };
  window.addEventListener('focusin', leaveMarkup);
  return () => window.removeEventListener('focusin', leaveMarkup);
}
