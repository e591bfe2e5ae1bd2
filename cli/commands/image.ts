/*
 * Asks the daemon for pictures that fit a description, downloads each one and writes it below the
 * caller's folder. The names and the address are checked before the request, so a bad call makes
 * no picture. Each download is finished before its path is chosen and its folder made. `run` hands
 * on the written paths and the texts that came with them; `print` and `exitCode` both judge by the
 * paths, so an answer without pictures still shows its texts but exits with 1.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, extname, relative, resolve } from 'node:path';
import { answerBy, CommandRefusal, command, type Group, misuse } from '@/cli/command';
import { lines } from '@/cli/print';
import { to } from '@/common/daemon/routes';
import { leafOf } from '@/common/files/extensions.pure';
import { GeneratedImages } from '@/common/records/generated-images';
import { inProject } from './project';

interface Kept {
  files: string[];
  texts: string[];
}

/** Beside what is there already: a page may show the picture of that name. */
function freePath(wanted: string): string {
  // `extname` keeps the dot, so `assets/bread.png` splits into `assets/bread` and `.png`. If that
  // file is there, `assets/bread-2.png` is tried next, then `-3`, until a name is free.
  const ending = extname(wanted);
  const stem = wanted.slice(0, wanted.length - ending.length);
  let path = wanted;
  for (let n = 2; existsSync(path); n++) path = `${stem}-${n}${ending}`;
  return path;
}

async function fetchPicture(url: string): Promise<Buffer> {
  // A broken connection becomes null here and so ends in the same refusal as an error status. The
  // refusal carries the address, so the finished picture can still be had.
  const reply = await fetch(url).catch(() => null);
  if (reply?.ok) return Buffer.from(await reply.arrayBuffer());
  throw new CommandRefusal(
    'not_connected',
    `The picture was made, but it could not be fetched. It is at ${url}.`,
  );
}

export const image: Group = {
  name: 'image',
  about: 'pictures made from a description',
  guide: `Say what the picture shows, in which light and style; \`brimlet design show\` tells the colours of the brand. The file lands
in \`assets/\` of the folder you are in, which is where a page beside it finds it as \`assets/<name>\`.`,
  commands: [
    command<Kept>({
      usage: 'image generate <description...>',
      about: 'Make a picture and put it into this folder',
      options: {
        '--to <path>': 'where to put it, a file in assets/ unless named',
        '--like <url>': 'the address of a picture to start from',
      },
      async run(input, desk) {
        const prompt = input.need('description');
        const wanted = input.text('to');
        if (wanted && !/\.(png|jpe?g|webp)$/i.test(wanted))
          throw misuse('--to takes the name of a picture, such as assets/bread.png.');
        const like = input.text('like');
        const drawn = await desk.post(to('/projects/:projectId/images/generate', inProject(desk)), {
          prompt,
          inline: true,
          ...(like && { referenceImageUrls: [like] }),
        });
        const { images, texts } = answerBy(GeneratedImages, drawn);
        const cwd = desk.place.cwd ?? process.cwd();
        const files: string[] = [];
        for (const { publicUrl, filename } of images) {
          const content = await fetchPicture(publicUrl);
          // Chosen anew for each picture, after the one before was written: with `--to bread.png`
          // and two pictures the second becomes `bread-2.png`. `||` rather than `??` also replaces
          // an empty leaf name.
          const path = freePath(resolve(cwd, wanted ?? `assets/${leafOf(filename) || 'picture.png'}`));
          mkdirSync(dirname(path), { recursive: true });
          // With `wx` the write fails if a file of that name has appeared since `freePath` looked,
          // instead of replacing it.
          writeFileSync(path, content, { flag: 'wx' });
          files.push(relative(cwd, path));
        }
        return { files, texts };
      },
      print: ({ files, texts }) =>
        lines(files.length > 0 ? `Made ${files.join(', ')}.` : 'No picture came of it.', ...texts),
      exitCode: ({ files }) => (files.length > 0 ? 0 : 1),
    }),
  ],
};
