import { posix } from 'node:path';
import { fileURLToPath } from 'node:url';
// biome-ignore lint/style/noRestrictedImports: plain Node knows no "@/"
import * as layers from '../layers.mjs';
import { sources } from './sources.mjs';

/** Other folders are only named this way: the linter refuses `../`. */
const IMPORT = /\b(?:from|import|require)\s*\(?\s*(['"`])@\/(.+?)\1/g;

const isIn = (folder, path) => folder === '' || path === folder || path.startsWith(`${folder}/`);
const folderOf = (folders, path) => folders.find((folder) => isIn(folder, path));

/** The lists with whole paths, each floor as a list of its folders. */
const listsOf = ({ floors }) =>
  Object.entries(floors)
    .filter(([, list]) => list.length > 0)
    .map(([parent, list]) => ({
      parent,
      list: list.map((floor) => [floor].flat().map((name) => posix.join(parent, name))),
    }));

/** Why a file may not import a module, and what to do instead; nothing when it may. */
function refusal(file, target, { programs, tools }, lists) {
  const tool = folderOf(tools, target);
  if (tool) return `${tool}/ is no part of the product. Move what the product needs out of it.`;

  const own = folderOf(Object.keys(programs), file);
  const other = folderOf(Object.keys(programs), target);
  if (other && other !== own) {
    return `${other}/ is a program of its own, which nobody imports. Move what both need to common/.`;
  }
  if (own && !other && !isIn('common', target) && target !== 'package.json') {
    return `${programs[own]}: ${own}/ imports only common/. Move what both need there.`;
  }

  for (const { list } of lists) {
    const [from, to] = [file, target].map((path) => folderOf(list.flat(), path));
    const floor = (folder) => list.findIndex((folders) => folders.includes(folder));
    if (from && to && floor(to) > floor(from)) {
      return `${from}/ stands below ${to}/. Move what both need down, or have it handed over from above.`;
    }
  }
  return undefined;
}

/** The folder of a file, or the file itself, that a list should name and doesn't. */
function unlisted(file, { programs, tools }, lists) {
  for (const { parent, list } of lists) {
    const known = parent ? list.flat() : [...list.flat(), ...Object.keys(programs), ...tools];
    if (!isIn(parent, file) || folderOf(known, file)) continue;
    const names = file.split('/');
    const paths = names.map((_, i) => names.slice(0, i + 1).join('/'));
    return paths.find((path) => !known.some((folder) => isIn(path, folder)));
  }
  return undefined;
}

/** One line for each import against the rules, and for each folder without a place in them. */
export function checkLayers(files, rules) {
  const lists = listsOf(rules);
  const faults = new Set();
  for (const [file, text] of files) {
    const lost = unlisted(file, rules, lists);
    if (lost) faults.add(`${lost} has no place in scripts/layers.mjs. Add it after all that it imports.`);
    if (folderOf(rules.tools, file)) continue;
    for (const { index, 2: target } of text.matchAll(IMPORT)) {
      const why = refusal(file, target, rules, lists);
      if (!why) continue;
      const line = text.slice(0, index).split('\n').length;
      faults.add(`${file}:${line} imports @/${target}. ${why}`);
    }
  }
  return [...faults];
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  // Tests import what they test with.
  const faults = checkLayers(sources(), layers);
  for (const fault of faults) console.error(fault);
  if (faults.length > 0) process.exitCode = 1;
}
