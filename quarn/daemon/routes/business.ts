import { pickQuery, relay } from '@/quarn/daemon/server/relay';
import type { RouteHandler } from '@/quarn/daemon/server/types';

const BUSINESS_RESOURCES: readonly string[] = [
  'business-config',
  'business-settings',
  'products',
  'collections',
  'navigations',
  'orders',
  'customers',
  'sales',
  'pages',
  'blog-posts',
  'media',
  'campaigns',
  'email-templates',
  'discounts',
  'seo-configs',
  'social-accounts',
  'support',
  'analytics',
];

/** What a project's owner trades with: products, orders, customers, campaigns and so on. The cloud keeps the rules. */
export const handleBusiness: RouteHandler = async (request, response, context) => {
  const [family, projectId, resource] = context.segments;
  if (family !== 'projects' || !projectId || !resource || !BUSINESS_RESOURCES.includes(resource))
    return false;
  return relay(context, { query: pickQuery(context.query) });
};
