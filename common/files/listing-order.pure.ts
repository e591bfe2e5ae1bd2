interface Listed {
  name: string;
  isDirectory: boolean;
}

/** Chapter 2 comes before chapter 10. */
export const byFileName = new Intl.Collator(undefined, { numeric: true }).compare;

/** How a folder is listed: folders first, each kind by name. */
export const inListing = (one: Listed, other: Listed) =>
  Number(other.isDirectory) - Number(one.isDirectory) || byFileName(one.name, other.name);
