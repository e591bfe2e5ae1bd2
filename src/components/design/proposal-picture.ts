/*
 * Paints the screens and notes of a proposal onto one canvas and answers it as a Blob. The bounds
 * of all that can be shown set the size and the scale, after which screens are painted in their
 * order and notes on top. HTML, whether a fetched page or a note, first becomes an SVG image by
 * way of `drawn`, while other mockups are loaded as the images they are. A picture that can't be
 * loaded fails the whole.
 */
import { boundsOfPlaces } from '@/common/design/board-lines.pure';
import type { BoardPlace } from '@/common/design/design-records';
import type { ProposalCanvas } from './proposal.pure';

/** The proposed screens as one picture, for people without Brimlet. */

/** A proposed screen as it can be shown. */
export interface Mockup {
  /**
   * The id of the item on the proposal's canvas that this mockup belongs to.
   */
  id: string;
  name: string;
  url: string;
  /**
   * Whether `url` leads to HTML, which has to be drawn first, or to an image.
   */
  isPage: boolean;
}

/**
 * Spread after the note's own fields, so each note has this size in the picture.
 */
export const PROPOSAL_NOTE_SIZE = { width: 190, height: 90 };

const MARGIN = 40;
/** More than a browser draws. */
const MOST_PIXELS = 8000;

export async function pictureOfProposal(
  { items, notes = [] }: ProposalCanvas,
  mockups: ReadonlyMap<string, Mockup>,
): Promise<Blob> {
  const cards = notes.map((note) => ({ ...note, ...PROPOSAL_NOTE_SIZE }));
  // Screens without a mockup are left out before measuring, so they leave no empty border.
  const screens = items.filter(({ id }) => mockups.has(id));
  const bounds = boundsOfPlaces([...screens, ...cards]);
  if (!bounds) throw new Error('There is nothing to save yet.');
  const [width, height] = [bounds.width + 2 * MARGIN, bounds.height + 2 * MARGIN];
  // Shrinks what is too large and never enlarges: 16000 by 4000 gives 0.5, so the canvas is 8000
  // by 2000.
  const scale = Math.min(1, MOST_PIXELS / width, MOST_PIXELS / height);
  const canvas = Object.assign(document.createElement('canvas'), {
    width: Math.ceil(width * scale),
    height: Math.ceil(height * scale),
  });
  const pen = canvas.getContext('2d')!;
  pen.fillStyle = '#f4f4f5';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  // Scaling comes first, so that the shift and all drawing after it are in board units. With
  // bounds starting at x = -100, the shift is 140 and the first screen begins at 40.
  pen.scale(scale, scale);
  pen.translate(MARGIN - bounds.x, MARGIN - bounds.y);
  for (const screen of screens) {
    const { url, isPage } = mockups.get(screen.id)!;
    pen.fillStyle = '#fff';
    pen.fillRect(screen.x, screen.y, screen.width, screen.height);
    // One after another, so that screens which overlap are stacked in the order of the items.
    const picture = await load(isPage ? drawn(await pageAt(url), screen) : url);
    // An image keeps its proportions: 800 by 400 in a screen of 400 by 300 gets 0.5, becomes 400
    // by 200 and is centred with 50 above and below.
    const fit = isPage ? 1 : Math.min(screen.width / picture.width, screen.height / picture.height);
    const [across, down] = isPage
      ? [screen.width, screen.height]
      : [picture.width * fit, picture.height * fit];
    const [left, top] = [(screen.width - across) / 2, (screen.height - down) / 2];
    pen.drawImage(picture, screen.x + left, screen.y + top, across, down);
  }
  for (const card of cards) pen.drawImage(await load(drawn(noteOf(card.text), card)), card.x, card.y);
  return new Promise((done, fail) =>
    canvas.toBlob((blob) => (blob ? done(blob) : fail(new Error('The picture couldn’t be made.')))),
  );
}

const pageAt = async (url: string): Promise<Document> =>
  new DOMParser().parseFromString(await (await fetch(url)).text(), 'text/html');

function noteOf(text: string): Document {
  const page = document.implementation.createHTMLDocument();
  const { style } = page.body;
  style.cssText =
    'margin:0;padding:10px;box-sizing:border-box;background:#fff5c2;color:#3b3416;font:12px/1.4 sans-serif';
  // Set as text, so tags in a note appear as written.
  page.body.textContent = text;
  return page;
}

/** A page as a picture. No script runs in one, and nothing is fetched for it. */
function drawn({ documentElement: page }: Document, { width, height }: BoardPlace): string {
  for (const script of page.querySelectorAll('script')) script.remove();
  // In a window, a page's ground reaches down to its end by itself.
  const ground = document.createElement('style');
  // `:where` has no specificity and the style goes first, so a height that the page sets for its
  // body wins.
  ground.textContent = ':where(body) { min-height: 100vh }';
  page.querySelector('head')?.prepend(ground);
  // An SVG has to be well-formed XML, and HTML as written often isn't: its <br> would stay open.
  const html = new XMLSerializer().serializeToString(page);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="100%" height="100%">${html}</foreignObject></svg>`;
  // Without encoding, the # of the first colour would end the address.
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}

async function load(url: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = url;
  // Waits until the picture can be painted, and rejects if it can't be decoded.
  await picture.decode();
  return picture;
}
