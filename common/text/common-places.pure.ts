/** The places of the longest row of entries that both lists have, in order. */
export function commonPlaces(a: readonly string[], b: readonly string[]): [number, number][] {
  let start = 0;
  while (start < a.length && start < b.length && a[start] === b[start]) start++;
  let [endA, endB] = [a.length, b.length];
  while (endA > start && endB > start && a[endA - 1] === b[endB - 1]) [endA, endB] = [endA - 1, endB - 1];

  const width = endB - start + 1;
  const longest = new Uint32Array((endA - start + 1) * width);
  const at = (i: number, j: number) => (i - start) * width + j - start;
  for (let i = endA - 1; i >= start; i--) {
    for (let j = endB - 1; j >= start; j--) {
      const [down, right] = [longest[at(i + 1, j)]!, longest[at(i, j + 1)]!];
      longest[at(i, j)] = a[i] === b[j] ? longest[at(i + 1, j + 1)]! + 1 : Math.max(down, right);
    }
  }
  const pairs = Array.from({ length: start }, (_, i): [number, number] => [i, i]);
  for (let [i, j] = [start, start]; i < endA && j < endB; ) {
    if (a[i] === b[j]) pairs.push([i++, j++]);
    else if (longest[at(i + 1, j)]! >= longest[at(i, j + 1)]!) i++;
    else j++;
  }
  for (let i = endA; i < a.length; i++) pairs.push([i, endB + i - endA]);
  return pairs;
}
