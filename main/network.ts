import { showBox } from '@/desktop/boxes';
import { session } from '@/desktop/runtime';
import { takeSystemsWayOut } from '@/system/way-out';

/** All that this process asks of the network goes the way that the system names for it. */
export function takeWayOut(): void {
  let isTold = false;
  takeSystemsWayOut({
    findProxy: (url) => session.defaultSession.resolveProxy(url),
    passwordWanted(proxy) {
      if (isTold) return;
      isTold = true;
      void showBox({
        type: 'warning',
        message: 'Your network’s proxy asks for a password',
        detail: `Brimlet can’t reach its cloud without it. Put it into the variable HTTPS_PROXY, as in http://name:password@${proxy}, and start Brimlet again.`,
        buttons: ['OK'],
      });
    },
  });
}
