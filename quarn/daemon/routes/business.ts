import { businessLines } from '@/common/daemon/routes/business';
import { relayed } from '@/quarn/daemon/server/relay';
import { routes } from '@/quarn/daemon/server/route';
import type { Routes } from '@/quarn/daemon/server/types';

/** What its records lie under, such as "orders" and "sales". */
const FAMILIES = new Set(Object.keys(businessLines).map((line) => line.split('/')[3]));

/** What a project's owner trades with: products, orders, customers, campaigns and so on. The cloud keeps the rules. */
// Each of its lines lies under one of them.
export const businessRoutes = routes(
  Object.fromEntries(
    [...FAMILIES].flatMap((family) => [
      [`* /projects/:projectId/${family}`, relayed('*')],
      [`* /projects/:projectId/${family}/*`, relayed('*')],
    ]),
  ),
) as Routes<keyof typeof businessLines>;
