/*
 * Answers questions about the computer's network: whether it is online and a URL responds, which
 * addresses a host name has, and which interfaces exist. The methods share no state, and a failed
 * request becomes part of the answer, while a failed lookup rejects.
 */
import { Resolver } from 'node:dns/promises';
import { networkInterfaces } from 'node:os';
import { paramTextOr, requiredText } from './params.pure';
import { isOnline } from './platform/desktop-services';
import type { CapabilityModule } from './types';

const TIMEOUT = 10_000;

/** What this computer reaches. */
export const network = {
  async checkConnectivity(params) {
    const online = isOnline();
    const url = paramTextOr(params.url, '');
    if (!url) return { online };
    if (!online) return { online, url };
    const startedAt = performance.now();
    // A status outside 200 to 299, a refused connection and a timeout all give false. The latency
    // is reported for these too, so after a timeout it is about 10000.
    const reachable = await fetch(url, { method: 'HEAD', signal: AbortSignal.timeout(TIMEOUT) }).then(
      ({ ok }) => ok,
      () => false,
    );
    return { online, url, reachable, latencyMs: Math.round(performance.now() - startedAt) };
  },

  /** Asks the name servers, not the computer's own list of hosts. */
  async resolveHost(params) {
    const hostname = requiredText(params, 'hostname');
    // Asks for IPv4 addresses only.
    return { hostname, addresses: await new Resolver().resolve4(hostname) };
  },

  async getNetworkInterfaces() {
    const interfaces = Object.entries(networkInterfaces()).map(([name, addresses = []]) => ({
      name,
      addresses: addresses.map(({ address, netmask, family, mac, internal }) => ({
        address,
        netmask,
        family,
        mac,
        internal,
      })),
    }));
    return { interfaces, count: interfaces.length };
  },
} satisfies CapabilityModule;
