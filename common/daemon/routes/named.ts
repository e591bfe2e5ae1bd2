/** What belongs to a project and is named by an id of its own. */
export type RecordKind =
  | 'ai-task'
  | 'app'
  | 'app-folder'
  | 'ask'
  | 'card'
  | 'channel'
  | 'connection'
  | 'conversation'
  | 'goal'
  | 'hosted-agent'
  | 'hosted-run'
  | 'job'
  | 'message'
  | 'step-attempt'
  | 'task'
  | 'workflow'
  | 'workflow-node'
  | 'workflow-run'
  | 'workflow-trigger';

/**
 * Which records a request names, by the fields that hold their ids; a field further down goes by its way there, such as
 * `targets.appId`. Null: it names nothing of a project, or only what is looked for in one that the request names as well.
 */
export type Named<Field extends string = string> = Readonly<Record<Field, RecordKind | null>>;

/** Projects themselves are asked for in every request, wherever it names them. */
type NamesProject = 'projectId' | 'project_id';

type HoldsId<Field extends string> = Field extends NamesProject
  ? never
  : Field extends `${string}${'Id' | 'Ids' | '_id' | '_ids'}`
    ? Field
    : never;

/** How far down an id is looked for: types that hold themselves have no end. */
type Deeper = [never, 0, 1, 2, 3];

/** The fields of what is sent that hold an id, by their names, in lists and in other fields, too. */
type IdsBelow<T, Depth extends number> = [Depth] extends [never]
  ? never
  : T extends readonly (infer Entry)[]
    ? IdsBelow<Entry, Depth>
    : T extends object
      ? {
          [Field in keyof T & string]-?:
            | HoldsId<Field>
            | `${Field}.${IdsBelow<NonNullable<T[Field]>, Deeper[Depth]>}`;
        }[keyof T & string]
      : never;

/** An `id` further down is that of a part of what is sent. */
export type IdsIn<T> =
  (T extends T ? (string extends keyof T ? never : Extract<keyof T, 'id'>) : never) | IdsBelow<T, 4>;

export type IdsAmong<Field extends string> = Field extends 'id' ? 'id' : HoldsId<Field>;

/** What has to be said of fields that hold ids. Others can name a record, too, such as `parent`. */
export type Naming<Field extends string> = [Field] extends [never]
  ? [named?: Named]
  : [named: Named<Field> & Named];
