import tls from 'node:tls';
import { brimletFile } from './home-paths';
import { writeWholeFile } from './whole-file';

/** What the system trusts and programs don't bring along. */
let systemsOwn: string[] | undefined;

/** Companies and virus scanners look into what is encrypted, with a certificate that only the system knows. */
export function trustSystemsCertificates(): string[] {
  if (systemsOwn) return systemsOwn;
  systemsOwn = [];
  // Older runtimes, on which only tests run, have neither.
  const { getCACertificates: trusted, setDefaultCACertificates: trust } = tls as {
    getCACertificates?(kind: 'default' | 'system'): string[];
    setDefaultCACertificates?(certificates: string[]): void;
  };
  if (!trusted || !trust) return systemsOwn;
  try {
    const known = new Set(trusted('default'));
    systemsOwn = trusted('system').filter((certificate) => !known.has(certificate));
    trust([...known, ...systemsOwn]);
  } catch (error) {
    console.error("[Brimlet] The system's certificates can't be read:", error);
  }
  return systemsOwn;
}

/** The same for programs that read them from a file. None where that would tell them nothing. */
export async function certificatesFile(): Promise<string | undefined> {
  const certificates = trustSystemsCertificates();
  if (certificates.length === 0) return undefined;
  const file = brimletFile('certificates.pem');
  return writeWholeFile(file, certificates.join('\n')).then(
    () => file,
    () => undefined,
  );
}
