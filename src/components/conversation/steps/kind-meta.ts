/*
 * Turns the names of artifact kinds, step types and kinds of work into icons, and the first two
 * into labels as well. Artifacts and steps share one lookup, which gives names missing from its
 * table a general icon and a label made from the name itself. The icon maps at the end are plain
 * records that callers index themselves, without such a fallback.
 */
import {
  Activity,
  AppWindow,
  BookOpen,
  Cable,
  Camera,
  File,
  FileArchive,
  FileBraces,
  FileCode,
  FileHeadphone,
  FilePen,
  FilePlay,
  FileSpreadsheet,
  FileText,
  Folder,
  Globe,
  Image,
  Lightbulb,
  Link,
  ListTodo,
  ListTree,
  type LucideIcon,
  MessageCircleQuestionMark,
  Plug,
  Presentation,
  Rocket,
  ScanEye,
  ScrollText,
  Settings2,
  ShieldCheck,
  Sparkles,
  SquareTerminal,
  Wrench,
} from 'lucide-react';
import { titleCase } from '@/common/text/title-case.pure';
import type { StepKind } from './work-log.pure';

/** The icon and the word for each kind of artifact, step and work. */
export interface KindMeta {
  icon: LucideIcon;
  label: string;
}

/**
 * Keyed by any string, since the kinds come from records and may be ones that the table doesn't
 * list.
 */
type Table = Readonly<Record<string, [icon: LucideIcon, label: string]>>;

/**
 * Some keys lead to the same entry, such as link and url, or file and other, so records may use
 * either word.
 */
const ARTIFACTS: Table = {
  image: [Image, 'Image'],
  screenshot: [Camera, 'Screenshot'],
  video: [FilePlay, 'Video'],
  audio: [FileHeadphone, 'Audio'],
  code: [FileCode, 'Code'],
  json: [FileBraces, 'JSON'],
  sheet: [FileSpreadsheet, 'Spreadsheet'],
  csv: [FileSpreadsheet, 'CSV'],
  pdf: [FileText, 'PDF'],
  pptx: [Presentation, 'Presentation'],
  markdown: [FileText, 'Markdown'],
  html: [Globe, 'HTML'],
  archive: [FileArchive, 'Archive'],
  directory: [Folder, 'Folder'],
  other: [File, 'File'],
  link: [Link, 'Link'],
  url: [Link, 'Link'],
  file: [File, 'File'],
  document: [FileText, 'Document'],
  deployment: [Rocket, 'Deployment'],
};

const STEPS: Table = {
  task: [ListTodo, 'Task'],
  subtask: [ListTree, 'Subtask'],
  todo: [ListTodo, 'Todo'],
  tool_call: [Wrench, 'Tool call'],
  command: [SquareTerminal, 'Command'],
  file_edit: [FilePen, 'File edit'],
  infra_action: [Settings2, 'Infra action'],
  deployment: [Rocket, 'Deployment'],
  app_action: [AppWindow, 'App action'],
  mcp_call: [Plug, 'MCP call'],
};

/**
 * The nameless label is used only when title-casing leaves nothing, as a missing kind should. An
 * unlisted kind keeps its own name beside the general icon.
 */
function find(table: Table, kind: string | null | undefined, icon: LucideIcon, nameless: string): KindMeta {
  // Object.hasOwn keeps a kind like "constructor" from finding what every object inherits, which
  // would then be read as an icon and a label.
  const known = kind && Object.hasOwn(table, kind) ? table[kind] : undefined;
  return known ? { icon: known[0], label: known[1] } : { icon, label: titleCase(kind ?? '') || nameless };
}

export const artifactKindMeta = (kind: string | null | undefined) => find(ARTIFACTS, kind, File, 'Artifact');
export const stepTypeMeta = (type: string | null | undefined) => find(STEPS, type, Activity, 'Step');

/** What marks a group of steps by the work that is in it. */
export const WORK_ICON: Readonly<Record<StepKind, LucideIcon>> = {
  mcp: Cable,
  skill: Sparkles,
  reference: BookOpen,
  read: ScanEye,
  write: FilePen,
  command: SquareTerminal,
  configure: Settings2,
  publish: Rocket,
  knowledge: Lightbulb,
  other: Activity,
};

/** Steps that Brimlet itself records say more by where they come from. */
export const REFERENCE_ICON: Readonly<Record<string, LucideIcon>> = {
  memory: Lightbulb,
  docs: ScrollText,
  local_ask: MessageCircleQuestionMark,
  change_summary: ListTree,
  verify: ShieldCheck,
  page_check: ScanEye,
  agent_created_decision: Lightbulb,
  agent_created_document: ScrollText,
  agent_created_work_item: ListTodo,
};
