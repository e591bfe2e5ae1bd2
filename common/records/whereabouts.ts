import { Deployment } from './deployment';
import { either, id, listIn, maybe, optionalText, type Read, record, shaped, text, textOr } from './schema';

const Named = record({ id: optionalText(), name: optionalText(), email: optionalText() });

/** Who is signed in on a computer. */
export const WhoAmI = record({
  user: maybe(Named),
  organization: maybe(Named),
  project: maybe(Named),
  device: maybe(Named),
});

/** Where somebody stands who works in a shell. */
export const Whereabouts = record({
  user: maybe(Named),
  /** Why nobody can say who that is. */
  unknown: optionalText(),
  /** While the cloud can't be asked, its id alone. */
  project: maybe(
    either(
      Named,
      shaped(id(), (own) => ({ id: own })),
    ),
  ),
  latestDeploy: maybe(Deployment),
  scope: maybe(record({ source: text(), projectRoot: text() })),
});

/** What is written down in a project and fits the words of a search. */
export const FoundRecords = record({
  results: listIn(record({ kind: textOr(''), id: id(), title: textOr(''), excerpt: text() })),
});

export type WhoAmI = Read<typeof WhoAmI>;
export type Whereabouts = Read<typeof Whereabouts>;
export type FoundRecords = Read<typeof FoundRecords>;
