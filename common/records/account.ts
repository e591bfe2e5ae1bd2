import { Project } from './project';
import { id, maybe, optional, optionalText, type Read, record, text, textOr } from './schema';

/** Who is signed in, and where they worked last. */
export const BrimletUser = record({
  id: id(),
  email: textOr(''),
  full_name: text(),
  image_url: text(),
  active_organization_id: text(),
  active_project_id: text(),
  created_at: textOr(''),
});

/** Whom projects belong to, and who pays for them. */
export const Organization = record({
  id: id(),
  name: textOr(''),
  description: text(),
  logo_url: text(),
  created_at: textOr(''),
  updated_at: textOr(''),
});

/** Who is signed in, with what they last worked on. */
export const Account = record({
  user: BrimletUser,
  organization: maybe(Organization),
  project: maybe(Project),
});

/** What a new organization wants to do here. */
export const Questionnaire = record({
  /** Null: nobody has been asked yet. */
  status: optional(text()),
  primary_role: optionalText(),
  main_goal: optionalText(),
  team_size: optionalText(),
  company_stage: optionalText(),
  industry: optionalText(),
  intended_use_case: optionalText(),
  description: optionalText(),
});

export type Account = Read<typeof Account>;
export type BrimletUser = Read<typeof BrimletUser>;
export type Organization = Read<typeof Organization>;
export type Questionnaire = Read<typeof Questionnaire>;
export type QuestionnaireAnswers = Omit<Questionnaire, 'status'>;
