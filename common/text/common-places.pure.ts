/** The places of the longest row of entries that both lists have, in order. */
export function commonPlaces(a: readonly string[], b: readonly string[]): [number, number][] {
  let start = 0;
  while (start < a.length && start < b.length && a[start] === b[start]) start++;
  let [endA, endB] = [a.length, b.length];
  while (endA > start && endB > start && a[endA - 1] === b[endB - 1]) [endA, endB] = [endA - 1, endB - 1];

  const between = bestPairs(endA - start, endB - start, (i, j) => (a[start + i] === b[start + j] ? 1 : 0));
  return [
    ...Array.from({ length: start }, (_, i): [number, number] => [i, i]),
    ...between.map(([i, j]): [number, number] => [start + i, start + j]),
    ...Array.from({ length: a.length - endA }, (_, i): [number, number] => [endA + i, endB + i]),
  ];
}

/** The places of two lists that are worth most together, in the order of both. Worth is a whole number. */
export function bestPairs(
  lengthA: number,
  lengthB: number,
  worth: (i: number, j: number) => number,
): [number, number][] {
  const width = lengthB + 1;
  const best = new Uint32Array((lengthA + 1) * width);
  const at = (i: number, j: number) => i * width + j;
  const paired = (i: number, j: number) => {
    const own = worth(i, j);
    return own && own + best[at(i + 1, j + 1)]!;
  };
  for (let i = lengthA - 1; i >= 0; i--) {
    for (let j = lengthB - 1; j >= 0; j--) {
      best[at(i, j)] = Math.max(paired(i, j), best[at(i + 1, j)]!, best[at(i, j + 1)]!);
    }
  }
  const pairs: [number, number][] = [];
  for (let [i, j] = [0, 0]; i < lengthA && j < lengthB; ) {
    if (paired(i, j) === best[at(i, j)] && best[at(i, j)]) pairs.push([i++, j++]);
    else if (best[at(i + 1, j)]! >= best[at(i, j + 1)]!) i++;
    else j++;
  }
  return pairs;
}
