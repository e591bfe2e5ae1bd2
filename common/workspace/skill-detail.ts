/** A skill on this computer, for whoever wants to read it before trusting it. */
export interface SkillDetail {
  name: string;
  /** Its folder. */
  path: string;
  /** The user's own, which reaches every project. */
  global: boolean;
  description?: string;
  /** What it tells an agent. */
  body: string;
  files: SkillFile[];
  bytes: number;
  /** It brings programs, and so can do something and not only say something. */
  hasExecutable: boolean;
}

export interface SkillFile {
  /** Relative to the skill's folder, with forward slashes. */
  rel: string;
  bytes: number;
  directory: boolean;
}
