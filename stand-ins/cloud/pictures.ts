/*
 * Answers a request for a picture with a PNG of the prompt's own words and keeps a monthly
 * allowance per project. `drawPicture` asks `quota` first, then renders the card, saves the file
 * and only then inserts the `picture` row that `quota` counts, so a drawing that fails uses up
 * nothing.
 */
import type { Cloud } from './cloud';
import { Failure } from './failure';
import { escapeHtml } from './pages/frame';

/** Pictures on request. No picture model is reached from here: the prompt is drawn on a plain card. */

const A_MONTH = 50;
const LINE = 34;

/**
 * Months are counted in UTC. In December `getUTCMonth() + 1` is 12, which `Date.UTC` turns into
 * January of the next year.
 */
function monthBounds(): { from: string; to: string } {
  const now = new Date();
  const start = (month: number) => new Date(Date.UTC(now.getUTCFullYear(), month, 1)).toISOString();
  return { from: start(now.getUTCMonth()), to: start(now.getUTCMonth() + 1) };
}

export function quota({ store }: Cloud, project: string, kind: 'picture' | 'understanding') {
  const { from, to } = monthBounds();
  const used = store.count(kind, { under: project, where: { created_at: { above: from } } });
  return { used, limit: kind === 'picture' ? A_MONTH : 100, resetsAt: to };
}

function lines(text: string): string[] {
  const found: string[] = [''];
  for (const word of text.split(/\s+/)) {
    const last = found.at(-1)!;
    // The `&& last` lets the first word fill the empty first row instead of starting a second. A
    // word longer than `LINE` is cut, not wrapped.
    if (`${last} ${word}`.length > LINE && last) found.push(word.slice(0, LINE));
    else found[found.length - 1] = `${last} ${word}`.trim().slice(0, LINE);
  }
  return found.slice(0, 12);
}

function card(prompt: string): string {
  const rows = lines(prompt);
  // Centres the rows around 512: three rows start at 512 - 2 * 28 = 456 and stand at 456, 512 and
  // 568.
  const top = 512 - (rows.length - 1) * 28;
  const text = rows
    .map((row, index) => `<tspan x="512" y="${top + index * 56}">${escapeHtml(row)}</tspan>`)
    .join('');
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1024" height="1024">
    <defs><linearGradient id="g" x2="1" y2="1"><stop stop-color="#e9e7ff"/><stop offset="1" stop-color="#ffe9dc"/></linearGradient></defs>
    <rect width="1024" height="1024" fill="url(#g)"/>
    <text font-family="sans-serif" font-size="42" text-anchor="middle" fill="#17181a">${text}</text></svg>`;
}

export async function drawPicture(cloud: Cloud, project: string, prompt: string) {
  const { used, limit } = quota(cloud, project, 'picture');
  if (used >= limit)
    throw new Failure(
      429,
      'image_quota_reached',
      `This project has made its ${limit} pictures of this month.`,
    );
  const { default: sharp } = await import('sharp');
  const bytes = await sharp(Buffer.from(card(prompt)))
    .png()
    .toBuffer();
  const filename = `${crypto.randomUUID()}.png`;
  const path = `projects/${project}/pictures/${filename}`;
  await cloud.files.save({ owner: project, path }, bytes);
  cloud.store.insert('picture', project, { prompt });
  return { publicUrl: `${cloud.url}/files/${path}`, filename };
}
