import { linkedPath } from '@/common/files/path-text.pure';
import { readLocalMedia, subscribeLocalMedia } from './local-media';
import { leadsOutside, pathOfLink } from './markdown-text.pure';
import { layGround } from './picture-ground';

/** "//host/share/a.png" lies on a computer of that name, which would be told who asks. */
const isElsewhere = (address: string) => leadsOutside(address) || /^[\\/]{2}/.test(pathOfLink(address));

interface Drawn {
  place: string;
  picture: HTMLImageElement;
}

/** What each text shows. */
const drawn = new WeakMap<HTMLElement, Drawn[]>();

/**
 * Draws the pictures of a text that lie on this computer, as seen from the text's own file, and again when they were made
 * anew, until the answer is called. Reading them asks nobody else. What can't be drawn stays a link.
 */
export function drawPictures(text: HTMLElement, path: string): () => void {
  const before = drawn.get(text) ?? [];
  const ends: (() => void)[] = [];
  const now: Drawn[] = [];
  for (const link of text.querySelectorAll('a[data-picture]')) {
    const address = link.getAttribute('href');
    if (!address || isElsewhere(address)) continue;
    const place = linkedPath(pathOfLink(address), path);
    // A text that was written anew has its pictures at once: without them it would be shorter, and lose its reader's place.
    const known = before.findIndex((one) => one.place === place);
    const picture = before.splice(known, known < 0 ? 0 : 1)[0]?.picture ?? new Image();
    now.push({ place, picture });
    ends.push(draw(picture, link, place));
  }
  drawn.set(text, now);
  return () => {
    for (const end of ends) end();
  };
}

function draw(picture: HTMLImageElement, link: Element, place: string): () => void {
  picture.setAttribute('width', link.getAttribute('data-picture')!);
  picture.alt = link.querySelector('img')?.alt ?? link.textContent;
  if (picture.naturalWidth > 0) link.replaceChildren(picture);
  picture.onload = () => {
    link.replaceChildren(picture);
    void layGround({ currentTarget: picture });
  };
  const read = async () => {
    const content = await readLocalMedia(place);
    if (content && content !== picture.src) picture.src = content;
  };
  void read();
  return subscribeLocalMedia(place, () => void read());
}
