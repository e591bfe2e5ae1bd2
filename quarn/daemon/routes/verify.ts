/*
 * Takes a folder from the request, makes sure the caller may use it, installs packages it lacks
 * and then runs its checks.
 */
import { anyText } from '@/common/daemon/json.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { passFolder } from '@/quarn/daemon/server/record-scope';
import { Refusal, sendData, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { installMissing } from '@/quarn/daemon/workbench/check-packages';
import { runVerify } from '@/quarn/daemon/workbench/verify';

/** Runs the checks of a folder. What they find is an answer like any other. */
export const verifyRoutes = routes({
  async 'POST /verify'(call) {
    const { request, response } = call;
    const { cwd, only } = await readFields(request);
    const folder = anyText(cwd)?.trim();
    if (!folder) throw new Refusal('verify requires a `cwd`.');
    if (!(await passFolder(call, folder))) return;
    // Anything but a list counts as no choice of checks.
    const names = Array.isArray(only) ? only.map(String) : undefined;
    const signal = untilGone(response);
    // A result from the install is the whole answer, and no check runs then. Both share the
    // signal, so a caller who leaves ends either.
    sendData(response, (await installMissing(folder, signal)) ?? (await runVerify(folder, names, signal)));
  },
});
