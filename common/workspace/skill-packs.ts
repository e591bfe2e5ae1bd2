/** The skills that each role starts with. */
export type SkillPacks = Readonly<Record<string, readonly string[]>>;

interface PackSkill {
  skill: string;
  publisher: string;
  /** What it is for, as the owner reads it. */
  reason: string;
  /** "present": it was there before. */
  state: 'present' | 'installing' | 'installed' | 'failed';
  error?: string;
  /** Of the version that is there now. */
  hash?: string;
  /** It is another version than the one we read. */
  changed?: boolean;
}

/** How the default skills of all roles arrive in a project's folder. */
export interface PackProgress {
  /** "idle": nobody has asked for them since the app began. */
  status: 'idle' | 'running' | 'done' | 'failed';
  projectDir: string;
  /** Milliseconds since the epoch, as `endedAt`. */
  startedAt?: number;
  endedAt?: number;
  skills: PackSkill[];
}
