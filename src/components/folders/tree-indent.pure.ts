/** Files begin where the names of folders do, behind their arrows. */
export const rowIndent = (depth: number, isFile: boolean) => 6 + 14 * depth + (isFile ? 16 : 0);
