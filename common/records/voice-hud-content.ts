import {
  anyRecord,
  anything,
  flag,
  id,
  listIn,
  maybe,
  optional,
  optionalText,
  type Read,
  readAs,
  record,
  type Schema,
  shaped,
  textOr,
  withDefault,
  wordOf,
} from './schema';

/** Agents fill in the fields, in whatever form: a number is as good as a text, and the other way round. */
const said = (usual = '') =>
  withDefault(
    shaped(anything(), (value) => String(value ?? '') || usual),
    usual,
  );
const counted = () =>
  withDefault(
    shaped(anything(), (value) => Number(value) || 0),
    0,
  );

/** Who runs the task that an item is about. */
const VoiceHudAgent = record({ id: id(), name: textOr(''), icon: optionalText(), isLocal: flag() });

const KINDS = {
  task_progress: record({
    /** May begin with the context that the task was given. */
    taskName: said('Task'),
    currentStep: counted(),
    totalSteps: counted(),
    stepDescription: said(),
    status: wordOf('in_progress', 'pending', 'completed', 'failed', 'cancelled'),
    agent: optional(maybe(VoiceHudAgent)),
  }),
  step_result: record(
    {
      stepName: said('Step'),
      status: wordOf('completed', 'failed'),
      resultText: said(),
      screenshotUrl: optionalText(),
      stepType: optionalText(),
      description: optionalText(),
      metadata: optional(anyRecord()),
      stepResults: anything(),
      errorMessage: optionalText(),
      artifacts: optional(listIn(record({ name: textOr('') }))),
      agent: optional(maybe(VoiceHudAgent)),
    },
    { stepName: 'title', resultText: 'text' },
  ),
  artifact: record(
    {
      artifactType: wordOf(
        'text',
        'image',
        'screenshot',
        'video',
        'audio',
        'code',
        'json',
        'csv',
        'link',
        'html',
        'pdf',
        'file',
      ),
      title: said('Artifact'),
      content: said(),
      imageUrl: optionalText(),
      url: optionalText(),
      mimeType: optionalText(),
    },
    { content: 'text' },
  ),
  message: record({ text: said(), source: wordOf('system', 'user', 'agent') }, { text: 'message' }),
  clear: record({}),
};

type Kinds = typeof KINDS;

/** One thing that the voice assistant, or an agent it started, shows over the other windows. `clear` takes all away. */
export type VoiceHudContent = { [K in keyof Kinds]: { type: K } & Read<Kinds[K]> }[keyof Kinds];
export type VoiceHudArtifactType = Read<Kinds['artifact']>['artifactType'];
export type VoiceHudAgent = Read<typeof VoiceHudAgent>;

/** What an agent asks to have shown; nothing for a kind that there isn't. */
export function hudContentOf(
  type: string,
  { content_type: _, ...fields }: Record<string, unknown>,
): VoiceHudContent | undefined {
  const schema = Object.hasOwn(KINDS, type) ? (KINDS[type as keyof Kinds] as Schema<object>) : undefined;
  const filled = Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== ''));
  return schema && ({ ...readAs(schema, filled), type } as VoiceHudContent);
}
