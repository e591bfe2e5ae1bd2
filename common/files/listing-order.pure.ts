interface Listed {
  name: string;
  isDirectory: boolean;
}

const byName = new Intl.Collator().compare;

/** How a folder is listed: folders first, each kind by name. */
export const inListing = (one: Listed, other: Listed) =>
  Number(other.isDirectory) - Number(one.isDirectory) || byName(one.name, other.name);
