/** Selects a name for it to be written anew, but not its ending: that decides what opens the file. */
export function selectFileName(field: HTMLInputElement): void {
  const dot = field.value.lastIndexOf('.');
  field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
}
