import { execSync } from 'node:child_process';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, join, relative } from 'node:path';
import { Arch } from 'electron-builder';
import { build } from 'esbuild';
import { buildPages } from './scripts/tools/page-build.mjs';
import { buildProcess } from './scripts/tools/process-build.mjs';

/**
 * Installers for macOS, Windows and Linux: `npm run package`, each on its own platform, because the
 * app brings programs along that were built for the machine. They land in `release/`.
 *
 * The process is bundled into a few files. What can't be bundled stands beside it in the app's resources:
 * the pages with their own server, the few packages that load files of their own, the `brimlet` tool, and
 * the program that Brimlet's own models run on, and a git, which most people don't have.
 */
const OPENCODE = '1.19.5';
/** Names a portable git for each system, with the checksum that it has to have. */
const PORTABLE_GIT = 'dugite@3.2.3';
const PACKAGES = ['@lydell/node-pty', 'playwright-core', '@jitsi/robotjs', 'x11'];

let pages;

export default {
  appId: JSON.parse(readFileSync('package.json', 'utf8')).appId,
  productName: 'Brimlet',
  copyright: 'Brimlet',
  extraMetadata: {
    // By it Linux knows which windows belong to the icon.
    desktopName: 'brimlet-desktop.desktop',
    // The Linux packages name both.
    author: `Brimlet <${process.env.NEXT_PUBLIC_BRIMLET_SUPPORT_EMAIL || 'desktop@brimlet.invalid'}>`,
    homepage: process.env.NEXT_PUBLIC_BRIMLET_DOWNLOAD_URL || 'https://brimlet.invalid',
  },
  directories: { output: 'release', buildResources: 'resources/icons' },
  files: ['package.json', 'dist/main/{index.js,index-part-*.js,preload.cjs}', '!**/node_modules/**'],
  extraResources: [
    { from: 'resources/config-template.json', to: 'config/config.template.json' },
    // What agents read in the folders of apps and of the workspace.
    {
      from: 'resources',
      to: 'quarn',
      filter: ['agent-docs/**', 'instructions/**', 'workspace-templates/**'],
    },
  ],
  // The process takes such an archive for the file that it is.
  asar: false,
  // `runAsNode` stays: agents' tools run on it. So do the variables of Node, where companies name their certificates.
  electronFuses: { enableNodeCliInspectArguments: false },
  npmRebuild: false,
  publish: { provider: 'generic', url: process.env.BRIMLET_RELEASES_URL },
  // The older kind needs a library that systems no longer bring.
  toolsets: { appimage: '1.0.3' },

  mac: {
    category: 'public.app-category.developer-tools',
    icon: 'resources/icons/icon.icns',
    // The updater takes the archive, people take the image.
    target: ['dmg', 'zip'],
    hardenedRuntime: true,
    // An app that nobody signed counts as damaged once it was downloaded. Without a certificate it is signed for the
    // computer that made it.
    identity: process.env.CSC_LINK || process.env.CSC_NAME ? undefined : '-',
    // Without them macOS refuses what the sentences below ask for, and doesn't even ask.
    entitlements: 'resources/entitlements.mac.plist',
    entitlementsInherit: 'resources/entitlements.mac.plist',
    extendInfo: {
      NSMicrophoneUsageDescription: 'Brimlet listens when you talk to its voice assistant.',
      NSCameraUsageDescription:
        'Programs that your agents start on this Mac can use the camera if you allow it.',
      NSAppleEventsUsageDescription: 'Brimlet opens and arranges applications when you ask its agents to.',
    },
  },
  win: { icon: 'resources/icons/icon.ico', target: ['nsis'] },
  nsis: {
    oneClick: false,
    perMachine: false,
    allowToChangeInstallationDirectory: true,
    // By default both kinds of processor get the same name. The updater tells them apart by this word.
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the builder fills it in
    artifactName: '${productName}-Setup-${version}-${arch}.${ext}',
  },
  linux: {
    // Agents call a command `brimlet`, and must not find the app in its place.
    executableName: 'brimlet-desktop',
    category: 'Development',
    icon: 'resources/icons/icon.png',
    target: ['AppImage', 'deb'],
    // Under Wayland no app can place its small windows or keep them on top.
    executableArgs: ['--ozone-platform=x11'],
  },

  async beforePack() {
    // Of earlier builds nothing goes along.
    rmSync('dist/main', { recursive: true, force: true });
    await buildProcess();
    pages = await buildPages();
  },

  async afterPack({ appOutDir, packager, electronPlatformName, arch }) {
    const resources = packager.getResourcesDir(appOutDir);
    cpSync(pages, join(resources, 'pages'), { recursive: true });
    // Some bring the programs of all systems, which nobody else's would take or sign.
    const filter = isFor(`${electronPlatformName}-${Arch[arch]}`);
    for (const path of packagesWithAllTheyNeed(PACKAGES)) {
      cpSync(path, join(resources, relative(process.cwd(), path)), { recursive: true, filter });
    }
    // Terminals on macOS start with it. Some releases came without the right to run it.
    const terminals = join(resources, 'node_modules/@lydell');
    for (const path of readdirSync(terminals, { recursive: true })) {
      if (basename(path) === 'spawn-helper') chmodSync(join(terminals, path), 0o755);
    }
    await copyTool(join(resources, 'brimlet-cli'));
    copyOpencode(join(resources, 'opencode'), electronPlatformName, Arch[arch]);
    copyGit(join(resources, 'git'), Arch[arch]);
  },
};

/** Tells what a system needs of a package: of the folders in `prebuilds`, such as `darwin-x64+arm64`, only its own. */
function isFor(system) {
  const [platform, arch] = system.split('-');
  return (path) => {
    const [, folder] = /[\\/]prebuilds[\\/]([^\\/]+)/.exec(path) ?? [];
    if (!folder) return true;
    const [forPlatform, forArchs] = folder.split('-');
    return forPlatform === platform && forArchs.split('+').includes(arch);
  };
}

async function copyTool(to) {
  mkdirSync(to, { recursive: true });
  cpSync('resources/brimlet-cli', to, { recursive: true });
  const outfile = join(to, 'index.js');
  await build({ entryPoints: ['cli/index.ts'], bundle: true, platform: 'node', target: 'node20', outfile });
}

/** Fetched here and not with the other packages: 200 MB are much for a checkout that may never make an installer. */
function copyOpencode(to, platform, arch) {
  const folder = mkdtempSync(join(tmpdir(), 'brimlet-opencode-'));
  // By name, or it would be the one for the processor that makes the installer. Older ones lack what that may use.
  const kind = arch === 'x64' ? 'x64-baseline' : arch;
  const name = `opencode-${platform === 'win32' ? 'windows' : platform}-${kind}`;
  const options = { cwd: folder, stdio: 'inherit' };
  execSync(`npm install --ignore-scripts --no-audit --no-fund ${name}@${OPENCODE}`, options);
  const program = platform === 'win32' ? 'opencode.exe' : 'opencode';
  cpSync(join(folder, 'node_modules', name, 'bin', program), join(to, 'opencode.exe'));
  rmSync(folder, { recursive: true, force: true });
}

/** Without it nothing that was made could be kept or published, so there is no installer either when it can't be had. */
function copyGit(to, arch) {
  const folder = mkdtempSync(join(tmpdir(), 'brimlet-git-'));
  const options = { cwd: folder, stdio: 'inherit', env: { ...process.env, npm_config_arch: arch } };
  execSync(`npm install --ignore-scripts --no-audit --no-fund ${PORTABLE_GIT}`, options);
  execSync('node node_modules/dugite/script/download-git.js', options);
  cpSync(join(folder, 'node_modules/dugite/git'), to, { recursive: true, verbatimSymlinks: true });
  rmSync(folder, { recursive: true, force: true });
}

/** Folders of the packages and of everything below them that is installed for this machine. */
function packagesWithAllTheyNeed(names) {
  const found = new Map();
  const visit = (name, from) => {
    const path = folderOf(name, from);
    if (!path || found.has(path)) return;
    found.set(path, name);
    const { dependencies, optionalDependencies } = JSON.parse(
      readFileSync(join(path, 'package.json'), 'utf8'),
    );
    for (const next of Object.keys({ ...dependencies, ...optionalDependencies })) visit(next, path);
  };
  for (const name of names) visit(name, process.cwd());
  return [...found.keys()];
}

function folderOf(name, from) {
  const places = createRequire(join(from, 'package.json')).resolve.paths(name) ?? [];
  return places.map((place) => join(place, name)).find((path) => existsSync(join(path, 'package.json')));
}
