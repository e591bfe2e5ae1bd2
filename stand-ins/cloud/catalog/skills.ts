/**
 * Flattens a compact table of skills, grouped by the repository that holds them, into one record
 * for each skill. What a group shares, its repository and provider, is written once there and
 * copied into each record, where it also yields the install command and the reference address. The
 * list is built when the module loads and keeps the order of the table.
 */
export interface CatalogSkill {
  /**
   * Doubles as the skill's name in the install command, so it has to be the one the repository
   * uses, not a label of our own.
   */
  id: string;
  name: string;
  provider: string;
  description: string;
  category: string;
  command: string;
  /**
   * Points at the repository as a whole, so skills of one group share the same address.
   */
  reference_url: string;
}

/** Skill, category and what it is for, by the public repository that holds it. */
const SKILLS: [
  repository: string,
  provider: string,
  skills: [id: string, name: string, category: string, description: string][],
][] = [
  [
    'anthropics/skills',
    'Anthropic',
    [
      ['pdf', 'PDF', 'Documents', 'Read, fill, split, merge and create PDF files.'],
      [
        'docx',
        'Word documents',
        'Documents',
        'Create and edit Word documents, with tracked changes and comments.',
      ],
      [
        'xlsx',
        'Spreadsheets',
        'Documents',
        'Create and analyse spreadsheets with formulas, formats and charts.',
      ],
      ['pptx', 'Presentations', 'Documents', 'Create and edit slides with layouts, notes and charts.'],
      [
        'frontend-design',
        'Frontend design',
        'Design',
        'Build web interfaces with a considered, distinctive look.',
      ],
      ['canvas-design', 'Canvas design', 'Design', 'Create posters and other static visual pieces.'],
      ['theme-factory', 'Theme factory', 'Design', 'Give slides, documents and pages one consistent theme.'],
      [
        'brand-guidelines',
        'Brand guidelines',
        'Design',
        'Apply brand colours and typography to what is made.',
      ],
      ['webapp-testing', 'Web app testing', 'Development', 'Check local web apps in a real browser.'],
      [
        'mcp-builder',
        'MCP builder',
        'Development',
        'Write servers that give agents access to outside services.',
      ],
      ['skill-creator', 'Skill creator', 'Development', 'Write and improve skills for agents.'],
      [
        'internal-comms',
        'Internal communication',
        'Writing',
        'Write status reports, updates and newsletters.',
      ],
    ],
  ],
];

/**
 * The tuples are read by position: id, name, category, description. As these are all strings, two
 * swapped entries would pass the type check. For `pdf` the command comes out as `npx skills add
 * anthropics/skills --skill pdf`.
 */
export const REGISTRY_SKILLS: CatalogSkill[] = SKILLS.flatMap(([repository, provider, skills]) =>
  skills.map(([id, name, category, description]) => ({
    id,
    name,
    provider,
    description,
    category,
    command: `npx skills add ${repository} --skill ${id}`,
    reference_url: `https://github.com/${repository}`,
  })),
);
