import { speak } from '@/src/components/kit/speak';

const COPY_ICON =
  '<rect width="14" height="14" x="8" y="8" rx="2" ry="2"/><path d="M4 16c-1.1 0-2-.9-2-2V4c0-1.1.9-2 2-2h10c1.1 0 2 .9 2 2"/>';
const CHECK_ICON = '<path d="M20 6 9 17l-5-5"/>';

function face(icon: string, words: string): string {
  return `<svg aria-hidden="true" width="14" height="14" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${icon}</svg><span>${words}</span>`;
}

/** Gives every code block of a rendered text its language and a button that copies it. */
export function addCodeHeaders(root: HTMLElement): void {
  for (const block of root.querySelectorAll('pre')) {
    if (block.querySelector('.code-block-header')) continue;
    const code = block.querySelector('code');
    const language = [...(code?.classList ?? [])].find((name) => name.startsWith('language-'));
    const header = document.createElement('div');
    header.className = 'code-block-header';
    const label = document.createElement('span');
    label.className = 'code-lang-label';
    label.textContent = language?.slice('language-'.length) || 'code';
    const button = document.createElement('button');
    button.type = 'button';
    button.className = 'code-copy-btn';
    button.setAttribute('aria-label', 'Copy code');
    button.innerHTML = face(COPY_ICON, 'Copy');
    header.append(label, button);
    block.prepend(header);
  }
}

/** Copies the block whose button was pressed; answers whether the press was on one. */
export function copyPressedCode(target: EventTarget | null): boolean {
  const button = target instanceof Element ? target.closest<HTMLElement>('.code-copy-btn') : null;
  const block = button?.closest('pre');
  if (!button || !block) return false;
  // The last line's end is none of the code's: in a terminal it would run what is only pasted.
  const text = (block.querySelector('code') ?? block).textContent.replace(/\n$/, '');
  void copyText(text).then(() => {
    button.innerHTML = face(CHECK_ICON, 'Copied!');
    speak('Copied.');
    setTimeout(() => {
      button.innerHTML = face(COPY_ICON, 'Copy');
    }, 2000);
  });
  return true;
}

async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // A window without the focus may not use the clipboard, but it can copy a selection.
    const area = document.createElement('textarea');
    area.value = text;
    area.style.cssText = 'position:fixed;opacity:0';
    document.body.append(area);
    area.select();
    document.execCommand('copy');
    area.remove();
  }
}
