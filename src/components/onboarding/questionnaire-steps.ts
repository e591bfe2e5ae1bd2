/*
 * Holds the questions put to a new user as plain data and decides whether they have all been
 * answered. Each step names the field of the answers it fills, and the completeness check walks
 * the same list, so a question added here is at once required there. Answers saved before such an
 * addition then count as incomplete.
 */
import type { QuestionnaireAnswers } from '@/common/records/account';

/**
 * `description` is left out, so no step can ask for it and the completeness check never looks at
 * it.
 */
type AnswerKey = Exclude<keyof QuestionnaireAnswers, 'description'>;

export interface ChoiceStep {
  /**
   * The field in which the answer is kept. Two steps with one key would overwrite each other's
   * answer.
   */
  key: AnswerKey;
  question: string;
  options: { label: string; hint: string }[];
  /** Shown where the user answers in their own words. */
  placeholder?: string;
}

/**
 * Has the shape of an option but stands in none of the lists below, so code that offers it has to
 * add it itself.
 */
export const SOMETHING_ELSE = { label: 'Something else', hint: 'Tell us in your own words' };

/**
 * Lets the lists below be written as short pairs; [‘Just me’, ‘One person’] becomes an object with
 * that label and hint. The order of the rows is kept.
 */
const choices = (...rows: [label: string, hint: string][]) => rows.map(([label, hint]) => ({ label, hint }));

export const QUESTIONNAIRE: ChoiceStep[] = [
  {
    key: 'primary_role',
    question: 'What do you do?',
    options: choices(
      ['I run a business', 'Owner or founder'],
      ['I build products', 'Product or design'],
      ['I write software', 'Engineering'],
      ['I run operations', 'Support, finance, administration'],
      ['I do marketing or sales', 'Bringing in customers'],
    ),
    placeholder: 'For example: teacher',
  },
  {
    key: 'main_goal',
    question: 'What do you want from your team first?',
    options: choices(
      ['Build something new', 'An app or website from scratch'],
      ['Improve what I have', 'Changes to software that exists'],
      ['Automate work', 'Jobs that repeat every day or week'],
      ['Understand my data', 'Reports and analysis'],
    ),
  },
  {
    key: 'team_size',
    question: 'How many people are you?',
    options: choices(
      ['Just me', 'One person'],
      ['2 to 10', 'A small team'],
      ['11 to 50', 'A growing company'],
      ['More than 50', 'Several teams'],
    ),
  },
  {
    key: 'company_stage',
    question: 'Where does your business stand?',
    options: choices(
      ['An idea', 'Nothing is built yet'],
      ['Getting started', 'First customers'],
      ['Growing', 'Steady customers, more every month'],
      ['Established', 'Running for years'],
      ['Not a business', 'A personal project'],
    ),
  },
  {
    key: 'industry',
    question: 'What field are you in?',
    options: choices(
      ['Shops and food', 'Retail, restaurants, hospitality'],
      ['Services', 'Agencies, consulting, crafts'],
      ['Software', 'Apps and platforms'],
      ['Health and education', 'Practices, schools, courses'],
      ['Media and design', 'Studios, creators, publishing'],
    ),
    placeholder: 'For example: farming',
  },
  {
    key: 'intended_use_case',
    question: 'What will you build first?',
    options: choices(
      ['A website', 'People open it in a browser'],
      ['A mobile app', 'People install it on their phone'],
      ['An internal tool', 'For you and your colleagues'],
      ['An AI agent', 'It answers questions or does a job'],
    ),
  },
];

/**
 * Asks only for some text under each key, not for one of the listed options, so an answer in the
 * user's own words counts as well.
 */
export function isQuestionnaireComplete(answers: QuestionnaireAnswers): boolean {
  // A missing answer gives undefined and a blank one is trimmed to '', and either makes `every`
  // stop with false. With five answers filled in and a `team_size` of two spaces, the result is
  // false.
  return QUESTIONNAIRE.every(({ key }) => answers[key]?.trim());
}
