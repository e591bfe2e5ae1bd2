/** The records of a project's business that come in lists, by where they lie below the project. */
export const BUSINESS_RECORDS = [
  'products',
  'products/:productId/variants',
  'collections',
  'navigations',
  'orders',
  'customers',
  'sales/deals',
  'sales/pipelines',
  'sales/pipelines/:pipelineId/stages',
  'pages',
  'blog-posts',
  'media',
  'campaigns',
  'email-templates',
  'discounts',
  'seo-configs',
  'social-accounts',
  'support/conversations',
] as const;

export type BusinessRecords = (typeof BUSINESS_RECORDS)[number];
