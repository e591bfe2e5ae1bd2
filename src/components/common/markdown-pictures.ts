import { linkedPath } from '@/common/files/path-text.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { leadsOutside, pathOfLink } from './markdown-text.pure';

/** "//host/share/a.png" lies on a computer of that name, which would be told who asks. */
const isElsewhere = (address: string) => leadsOutside(address) || /^[\\/]{2}/.test(pathOfLink(address));

/**
 * Draws the pictures of a text that lie on this computer, as seen from the text's own file. Reading them asks nobody else.
 * What can't be drawn stays a link.
 */
export function drawPictures(text: HTMLElement, path: string): void {
  for (const link of text.querySelectorAll('a[data-picture]')) {
    const address = link.getAttribute('href');
    if (!address || isElsewhere(address) || link.querySelector('img')) continue;
    const picture = new Image();
    picture.alt = link.textContent;
    picture.onload = () => link.replaceChildren(picture);
    const read = desktopApi()?.collabReadFileAsDataUrl(linkedPath(pathOfLink(address), path));
    read?.then(
      (content) => {
        picture.src = content;
      },
      () => {},
    );
  }
}
