import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';

const RESOURCES = [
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
export const businessRoutes = routes(
  Object.fromEntries(
    RESOURCES.flatMap((resource) => [
      [`* /projects/:projectId/${resource}`, relayed('*')],
      [`* /projects/:projectId/${resource}/*`, relayed('*')],
    ]),
  ),
);
