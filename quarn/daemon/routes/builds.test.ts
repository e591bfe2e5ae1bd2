/*
 * Drives phone and desktop builds, store keys, updates and simulators through the daemon's routes,
 * with a scripted npx in place of the real one. A script says what a matching command prints, does
 * and exits with; the recorded calls then show its arguments, environment and process id. Most
 * tests make an app with a prepared folder, start a job and poll it until it no longer runs. They
 * share one computer and one app variable, which has to be set before the helpers are used. The
 * last test needs no app: it writes a small Android SDK of shell scripts.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { listCommandActivities } from '@/quarn/daemon/server/command-center-activity';
import { stopAllChildren } from '@/system/child-registry';
import { startComputer } from '@/test/computer';
import { fakeAgents, hang, run, write } from '@/test/fake-agents';

const { home, cloud, account, daemon } = await startComputer();
const agents = fakeAgents({ only: ['npx'] });
afterAll(() => agents.remove());

/**
 * Distinct enough to be searched for in a whole job, which must not contain it.
 */
const TOKEN = 'expo-token-of-jane';

/**
 * call and, through it, ended read this at the moment they are used, so they follow the app that
 * was made last.
 */
let app: { id: string; cwd: string };

/**
 * A real PNG as a data URL, square and with three channels, so without transparency.
 */
async function picture(side: number): Promise<string> {
  const plain = sharp({ create: { width: side, height: side, channels: 3, background: '#a52' } });
  return `data:image/png;base64,${(await plain.png().toBuffer()).toString('base64')}`;
}

async function newApp(name: string, type: string, files: Record<string, unknown>) {
  const projectId = account.project;
  const { id } = (await daemon.post('/v1/apps', { projectId, name, type })).body.data;
  // Tried again until the cloud has the app's source, so that the folder isn't prepared before
  // there is code for it.
  await vi.waitFor(() => account.computer(`GET /quarn/projects/${projectId}/source?webAppId=${id}`));
  const prepared = await daemon.post('/v1/app-folders/prepare', { projectId, webAppId: id });
  const cwd: string = prepared.body.data.localPath;
  for (const [file, value] of Object.entries(files)) {
    // Text is written as it is, anything else as JSON.
    writeFileSync(join(cwd, file), typeof value === 'string' ? value : JSON.stringify(value));
  }
  return { id, cwd };
}

const call = async (method: 'get' | 'post' | 'put', path: string, body?: object) => {
  const { status, body: answer } = await daemon[method](`/v1/apps/${app.id}/${path}`, body);
  return { status, ...answer };
};
/**
 * The expectation fails while the job runs, which makes waitFor ask again. What comes back is the
 * job with its final status, be it good or bad.
 */
const ended = (path: string) =>
  vi.waitFor(async () => {
    const { data } = await call('get', path);
    expect(data.status).not.toBe('running');
    return data;
  });

describe('a phone app', () => {
  // The slug is that of the starter. The build test expects it to be replaced by one made from the
  // app's name.
  const EXPO = { name: 'Cakes', slug: 'mobile-starter', version: '1.0.0', plugins: ['expo-router'] };
  // A new app for each test, so histories and job lists start empty.
  beforeEach(async () => {
    app = await newApp('Cakes', 'mobile', { 'app.json': { expo: EXPO }, 'eas.json': {} });
  });
  // Reads the file anew at each call, to show what is on disk and not what an answer claimed.
  const appJson = () => JSON.parse(readFileSync(join(app.cwd, 'app.json'), 'utf8')).expo;
  // Stores the token as a secret setting in the cloud; nothing of it is put in the folder.
  const connect = () =>
    account.computer(`POST /quarn/projects/${account.project}/env`, {
      webAppId: app.id,
      envs: [{ key: 'EXPO_TOKEN', value: TOKEN, isSecret: true }],
    });

  test('gets its name and its icon, which are refused before a store would refuse them', async () => {
    expect((await call('get', 'mobile/icon')).data.problems[0].code).toBe('missing');
    expect((await call('put', 'mobile/app-config', { version: '1.0' })).error?.message).toMatch(
      /three numbers/,
    );
    const named = await call('put', 'mobile/app-config', { name: 'Cake shop', bundleId: 'app.cakes.shop' });
    expect(named.data.missing).toEqual({ android: ['an app icon'], ios: ['an app icon'] });

    const [small, icon] = [await picture(512), await picture(1024)];
    // Kept to show that a refused picture leaves both the assets and app.json as they were.
    const before = appJson();
    expect((await call('post', 'mobile/icon', { dataUrl: small, platform: 'ios' })).data.saved).toBe(false);
    expect([existsSync(join(app.cwd, 'assets/icon.png')), appJson()]).toEqual([false, before]);
    expect((await call('post', 'mobile/icon', { dataUrl: icon, platform: 'ios' })).data.saved).toBe(true);
    // Setting the icon must not lose the other settings in app.json.
    expect(appJson()).toMatchObject({ icon: './assets/icon.png', plugins: ['expo-router'] });
    expect((await call('get', 'mobile/icon')).data).toMatchObject({ preview: icon, problems: [] });
    // The fourth digit of #a520 is the opacity, here zero, so the picture is fully transparent.
    // Sent as drawn, it is fitted and saved without an alpha channel.
    const onNothing = { create: { width: 1024, height: 1024, channels: 4 as const, background: '#a520' } };
    const drawn = `data:image/png;base64,${(await sharp(onNothing).png().toBuffer()).toString('base64')}`;
    const fitted = await call('post', 'mobile/icon', { dataUrl: drawn, drawn: true, platform: 'ios' });
    expect(fitted.data).toMatchObject({ saved: true, facts: { width: 1024, hasAlpha: false } });
    const svg = { dataUrl: 'data:image/svg+xml;base64,PHN2Zz4=' };
    expect((await call('post', 'mobile/icon', svg)).status).toBe(400);
  });

  test('shows no picture from outside its folder, and its settings survive what can’t be read', async () => {
    // Lies beside the app's folder. An icon path that climbs out to it must give a problem and no
    // preview.
    writeFileSync(join(app.cwd, '..', 'secret.png'), 'x');
    writeFileSync(join(app.cwd, 'app.json'), JSON.stringify({ expo: { icon: '../secret.png' } }));
    const icon = await call('get', 'mobile/icon');
    expect(icon.data).toMatchObject({ problems: [{ code: 'unreadable' }] });
    expect(icon.data.preview).toBeUndefined();
    // Cut off in the middle. A save that took this for empty settings would write over what the
    // owner has, so the file must be the same afterwards.
    writeFileSync(join(app.cwd, 'app.json'), '{ "expo": ');
    expect((await call('put', 'mobile/app-config', { name: 'New' })).status).toBe(400);
    expect((await call('post', 'mobile/build', {})).error?.message).toMatch(/app\.json isn't valid JSON/);
    expect(readFileSync(join(app.cwd, 'app.json'), 'utf8')).toBe('{ "expo": ');
  });

  test('is built on the owner’s account, and the log never tells their token', async () => {
    expect((await call('post', 'mobile/build')).error?.message).toMatch(/^Connect your Expo account/);
    await connect();
    // Whoever did that isn't asked for it again.
    cloud.faults.add({ path: '*/env/EXPO_TOKEN', drop: true, times: 2 });
    // Two dropped connections for two requests. Both must say that the cloud couldn't be reached,
    // not that an account has to be connected.
    for (const [method, path] of [
      ['post', 'build'],
      ['get', 'updates/readiness'],
    ] as const) {
      expect((await call(method, `mobile/${path}`)).error?.message).toMatch(/^Couldn't reach Brimlet/);
    }
    // Its secrets and its history are its own project's, whichever is open.
    const opened = vi
      .spyOn(daemon.daemon.parts.host, 'getDefaultProjectId')
      .mockReturnValue('another project');
    const address = 'https://expo.dev/artifacts/eas/cakes.apk';
    agents.script('npx', ['Linked'], { when: 'init' });
    // The tool prints the token itself, so its absence from the job below shows that the output
    // was cleaned. The artifact's address is taken from the same output.
    agents.script('npx', [run('echo "signed in with $EXPO_TOKEN"'), `See ${address}`], { when: 'build' });
    const { jobId } = (await call('post', 'mobile/build', { submit: true })).data;
    const job = await ended(`mobile/build/${jobId}`);
    // Submitting was asked for, but the profile fell to preview, so the job says that nothing was
    // submitted.
    expect(job).toMatchObject({ status: 'succeeded', profile: 'preview', submitted: false });
    // The last two runs: linking the app comes before building it.
    const [link, build] = agents.calls('npx').slice(-2);
    expect(link?.args.slice(0, 2)).toEqual(['eas-cli', 'init']);
    expect(build).toMatchObject({ cwd: app.cwd, env: { EXPO_TOKEN: TOKEN } });
    // Brimlet's own mode would make npm leave out, and remove, what the app is developed with.
    expect(build?.env.NODE_ENV).toBeUndefined();
    expect(build?.args.join(' ')).toBe(
      'eas-cli build --platform android --profile preview --non-interactive',
    );
    expect(job.artifactUrl).toBe(address);
    expect(JSON.stringify(job)).not.toContain(TOKEN);
    // A name of its own at Expo, and the profile that was asked for.
    expect(appJson().slug).toMatch(/^cakes-\w+$/);
    expect(JSON.parse(readFileSync(join(app.cwd, 'eas.json'), 'utf8')).build.preview).toBeDefined();
    const history = await vi.waitFor(async () => {
      const { data } = await call('get', 'mobile/deploy-history');
      expect(data.events[0].status).toBe('succeeded');
      return data.events;
    });
    // One entry, although the build was noted as running and then as succeeded: the second note
    // replaces the first.
    expect(history).toHaveLength(1);
    opened.mockRestore();
    // The line that the tool printed before it failed becomes the job's error, word for word.
    const lacks = "ENOENT: no such file or directory, open 'splash.png'";
    agents.script('npx', [lacks], { when: 'build', exitCode: 1 });
    const failed = (await call('post', 'mobile/build')).data.jobId;
    expect((await ended(`mobile/build/${failed}`)).error).toBe(lacks);
    // The job exists, but not for this app.
    expect((await daemon.get(`/v1/apps/another/mobile/build/${jobId}`)).status).toBe(404);
  });

  test('a build that is cancelled, or that runs when the app quits, ends with all it started', async () => {
    await connect();
    // Names an Expo project already, as an app does that was linked before.
    writeFileSync(join(app.cwd, 'app.json'), JSON.stringify({ extra: { eas: { projectId: 'p' } } }));
    // Prints a line and then keeps running, so that there is something to stop.
    agents.script('npx', ['Uploading', hang()], { when: 'build' });
    const start = async () => (await call('post', 'mobile/build', { platform: 'ios' })).data.jobId;
    // Waits for output of the tool, so the build is stopped in the middle and not before its
    // process has started.
    const begun = (id: string) =>
      vi.waitFor(async () =>
        expect((await call('get', `mobile/build/${id}`)).data.output).toContain('Uploading'),
      );
    const first = await start();
    await begun(first);
    const cancel = () => call('post', `mobile/build/${first}/cancel`);
    const opened = vi
      .spyOn(daemon.daemon.parts.host, 'getDefaultProjectId')
      .mockReturnValue('another project');
    // The items are evaluated in order, so the second cancel comes after the first and finds
    // nothing left to stop.
    expect([(await cancel()).data, (await cancel()).data]).toEqual([
      { cancelled: true },
      { cancelled: false },
    ]);
    expect((await call('get', `mobile/build/${first}`)).data.status).toBe('cancelled');
    opened.mockRestore();
    // The history is written on its own time, so it is waited for. It must be this project's,
    // though another was the open one when the build was cancelled.
    await vi.waitFor(async () => {
      expect((await call('get', 'mobile/deploy-history')).data.events).toMatchObject([
        { status: 'cancelled' },
      ]);
    });
    const second = await start();
    await begun(second);
    await stopAllChildren();
    // An end that nobody asked for is a failure, not a cancellation.
    expect((await ended(`mobile/build/${second}`)).status).toBe('failed');
    // Signal 0 sends nothing and just asks whether the process exists; it throws once that is
    // gone. The last two calls are the two builds.
    for (const { pid } of agents.calls('npx').slice(-2)) expect(() => process.kill(pid, 0)).toThrow();
  });

  test.each([
    ['by quitting', () => stopAllChildren()],
    [
      'because it refused to cancel it',
      (jobId: string) => {
        // Expo turns the cancellation down, so the build goes on there although the process here
        // has ended.
        agents.script('npx', ['Not now'], { when: 'build:cancel', exitCode: 1 });
        return call('post', `mobile/build/${jobId}/cancel`);
      },
    ],
  ])('a build that was left to Expo %s tells its end at the next look', async (_, leave) => {
    await connect();
    writeFileSync(join(app.cwd, 'app.json'), JSON.stringify({ extra: { eas: { projectId: 'p' } } }));
    const buildUrl = 'https://expo.dev/accounts/jane/projects/cakes/builds/b1-2';
    // Prints the address of the build and then hangs, as the tool does while Expo builds.
    agents.script('npx', [`See ${buildUrl}`, hang()], { when: 'development' });
    const { jobId } = (await call('post', 'mobile/build', { profile: 'development' })).data;
    const history = async () => (await call('get', 'mobile/deploy-history')).data.events;
    // The address must be in the history before the process is left, since it is what the build
    // can be found by later.
    await vi.waitFor(async () => expect(await history()).toMatchObject([{ status: 'running', buildUrl }]));
    await leave(jobId);
    await ended(`mobile/build/${jobId}`);
    const artifactUrl = 'https://expo.dev/artifacts/eas/cakes.apk';
    const built = { status: 'FINISHED', artifacts: { buildUrl: artifactUrl }, runtime: { version: '1.2.0' } };
    // Scripted after the local job has ended, so the success below can only come from asking Expo
    // again.
    agents.script('npx', [JSON.stringify(built)], { when: 'build:view' });
    await vi.waitFor(async () =>
      expect(await history()).toMatchObject([{ jobId, status: 'succeeded', buildUrl, artifactUrl }]),
    );
    // The finished build also tells where the test app is installed from and which runtime it was
    // built with.
    expect((await call('get', 'mobile/updates/readiness')).data).toMatchObject({
      installUrl: artifactUrl,
      builtRuntime: '1.2.0',
    });
  });

  test('the keys of a store stay where they are: only their place is noted, for the owner alone', async () => {
    const key = join(home, 'AuthKey.p8');
    // The text is searched for afterwards: the notes may hold the path of the key but not what is
    // in it.
    writeFileSync(key, 'PRIVATE KEY');
    const ids = { ascKeyId: 'K1', ascIssuerId: 'I1', appleTeamId: 'abcde12345', appleTeamType: 'INDIVIDUAL' };
    // The body is spread last, so each case below spoils one field of a save that is otherwise
    // valid.
    const save = (body: object) =>
      call('put', 'mobile/credentials', { platform: 'ios', path: key, ...ids, ...body });
    for (const [body, problem] of [
      [{ path: join(home, 'gone.p8') }, /no longer exists/],
      [{ platform: 'android' }, /\.json file/],
      [{ ascIssuerId: ' ' }, /Issuer ID/],
      [{ appleTeamId: 'abc' }, /ten letters/],
      [{ appleTeamType: 'individual' }, /individual or an organisation/],
    ] as const)
      expect((await save(body)).error?.message).toMatch(problem);
    const [android, ios] = (await save({})).data.credentials;
    expect(android).toEqual({ platform: 'android', path: null, present: false });
    // The team id was sent in small letters and is kept in capitals.
    expect(ios).toMatchObject({ path: key, present: true, appleTeamId: 'ABCDE12345' });
    const file = join(home, '.brimlet/quarn/store-credentials.json');
    // Readable and writable by the owner of the file alone.
    expect(statSync(file).mode & 0o777).toBe(0o600);
    expect(readFileSync(file, 'utf8')).not.toContain('PRIVATE');

    await connect();
    writeFileSync(join(app.cwd, 'app.json'), JSON.stringify({ extra: { eas: { projectId: 'p' } } }));
    agents.script('npx', ['Sent'], { when: 'production' });
    const build = { platform: 'ios', profile: 'production', submit: true };
    await ended(`mobile/build/${(await call('post', 'mobile/build', build)).data.jobId}`);
    const made = agents.calls('npx').at(-1);
    // With the production profile and a key on record, the wish to submit reaches the tool, unlike
    // in the preview build above.
    expect(made?.args.at(-1)).toBe('--auto-submit');
    // The key's path and the issuer are each passed under two names.
    expect(made?.env).toMatchObject({
      EXPO_ASC_KEY_PATH: key,
      EXPO_ASC_KEY_ISSUER_ID: 'I1',
      EXPO_ASC_API_KEY_PATH: key,
      EXPO_ASC_ISSUER_ID: 'I1',
      EXPO_APPLE_TEAM_ID: 'ABCDE12345',
    });
    // An empty path takes the note away. The second entry is the one for ios.
    expect((await save({ path: '' })).data.credentials[1].path).toBeNull();
  });

  test('its test app is set up once and then sent every update', async () => {
    await connect();
    const updates = { url: 'https://u.expo.dev/0123' };
    // What the scripted update:configure puts into app.json, in place of the real command.
    const written = JSON.stringify({ expo: { ...EXPO, slug: 'cakes', updates } });
    const setup = async (body: object) =>
      ended(`mobile/updates/job/${(await call('post', 'mobile/updates/setup', body)).data.jobId}`);
    // The account isn't clear, so the setup fails; the names in this line become the choice that
    // is offered.
    agents.script('npx', ['Accounts you can create projects in: jane, cakes'], { when: 'init', exitCode: 1 });
    agents.script('npx', ['ok'], { when: 'install' });
    expect(await setup({})).toMatchObject({ status: 'failed', needsAccountChoice: ['jane', 'cakes'] });
    agents.script('npx', ['ok'], { when: 'init' });
    agents.script('npx', [write('app.json', written)], { when: 'update:configure' });
    // The same setup with an account named goes through, and the readiness below remembers which
    // it was.
    expect(await setup({ account: 'cakes' })).toMatchObject({ status: 'succeeded' });
    expect((await call('get', 'mobile/updates/readiness')).data).toMatchObject({
      token: true,
      configured: true,
      account: 'cakes',
      folder: app.cwd,
    });
    agents.script('npx', ['[{"group":"g1"}]'], { when: '--channel' });
    // A blank message is replaced by a default, which the last line looks for among the arguments.
    const sent = (await call('post', 'mobile/updates/publish', { message: ' ' })).data.jobId;
    // The link joins the updates address from app.json with the group that the publish printed:
    // /0123 and g1 give /0123/group/g1.
    expect(await ended(`mobile/updates/job/${sent}`)).toMatchObject({
      deepLink: 'cakes://expo-development-client/?url=https://u.expo.dev/0123/group/g1',
    });
    expect(agents.calls('npx').at(-1)?.args).toContain('Published from Brimlet');
  });
});

describe('a desktop app', () => {
  test('becomes an installer that others can load down, with what installed apps need to follow', async () => {
    // A certificate from the environment of this computer. It must not reach the packager, while
    // the one in the app's own .env must.
    vi.stubEnv('CSC_LINK', 'certificate of somebody else');
    app = await newApp('Till', 'desktop', { '.env': 'WIN_CSC_LINK=cert.pfx\nWIN_CSC_KEY_PASSWORD=\n' });
    expect((await call('get', 'desktop/targets')).data).toMatchObject({
      linked: true,
      signing: { win: false },
    });
    expect((await call('post', 'desktop/build', { target: 'ios' })).status).toBe(400);
    const build = () => call('post', 'desktop/build', { target: 'win' });
    expect((await build()).error.message).toMatch(/^No electron-builder\.yml/);
    writeFileSync(join(app.cwd, 'electron-builder.yml'), '');
    mkdirSync(join(app.cwd, 'release'));
    // Left over from an earlier build. The next run makes nothing, and this file must not be taken
    // for its result.
    writeFileSync(join(app.cwd, 'release', 'Till 0.9.exe'), 'old');

    agents.script('npx', ['packaging'], { when: 'electron-builder' });
    const empty = await ended(`desktop/build/${(await build()).data.jobId}`);
    expect(empty).toMatchObject({ status: 'failed', error: expect.stringMatching(/produced no installer/) });
    // A name that can't be looked up is told as a problem with the connection, not as npm's code.
    agents.script('npx', ['npm error code ENOTFOUND'], { when: 'electron-builder', exitCode: 1 });
    const offline = await ended(`desktop/build/${(await build()).data.jobId}`);
    expect(offline.error).toMatch(/couldn’t be downloaded.*connection/);
    // The text 'new' is three bytes long, which is the artifactBytes expected below. latest.yml is
    // what installed apps read to find an update.
    const steps = [write('release/Till 1.0.exe', 'new'), write('release/latest.yml', 'version: 1.0')];
    agents.script('npx', steps, { when: 'electron-builder' });
    const { jobId } = (await build()).data;
    const job = await ended(`desktop/build/${jobId}`);
    expect(job).toMatchObject({ status: 'succeeded', artifactBytes: 3, signed: true });
    expect(job.artifactPath).toBe(join(app.cwd, 'release', 'Till 1.0.exe'));
    const packager = agents.calls('npx').at(-1);
    expect(packager?.args.join(' ')).toContain('--win --publish never');
    expect(packager?.env).toMatchObject({ WIN_CSC_LINK: 'cert.pfx' });
    // Neither Brimlet's own mode nor the certificate from outside is passed on.
    expect([packager?.env.NODE_ENV, packager?.env.CSC_LINK]).toEqual([undefined, undefined]);

    const publish = () => call('post', `desktop/build/${jobId}/publish`);
    // Publishing twice at the same moment has to give one release, the same for both callers.
    const [{ data: release }, second] = await Promise.all([publish(), publish()]);
    expect(second.data).toEqual(release);
    const [, win] = (await call('get', 'desktop/targets')).data.targets;
    expect(win.release).toMatchObject({ ...release, jobId, fileName: 'Till 1.0.exe' });
    const loaded = await fetch(release.downloadUrl);
    expect([await loaded.text(), loaded.headers.get('content-type')]).toEqual([
      'new',
      'application/vnd.microsoft.portable-executable',
    ]);
    // The update file is served beside the installer, under the base address that installed apps
    // follow.
    expect(await (await fetch(`${release.updateBaseUrl}/latest.yml`)).text()).toBe('version: 1.0');
    const [latest] = listCommandActivities('', [app.id]);
    expect(latest).toMatchObject({ status: 'succeeded', externalUrl: release.downloadUrl });
  });
});

test('an app opens on a phone of this computer, and one address can’t give that phone other commands', async () => {
  const sdk = join(home, 'sdk');
  const log = join(home, 'adb.log');
  // Somebody has only just started it: it is listed, and can't take anything yet.
  const started = join(home, 'started');
  // Writes a shell script and makes it executable, which a newly written file isn't by default.
  // The '..' in the path gives the folder that has to exist first.
  const program = (path: string, text: string) => {
    mkdirSync(join(sdk, path, '..'), { recursive: true });
    writeFileSync(join(sdk, path), `#!/bin/sh\n${text}\n`);
    chmodSync(join(sdk, path), 0o755);
  };
  program('emulator/emulator', 'echo Pixel_6');
  // Notes its arguments in the log and answers by them. The first question about boot_completed
  // finds no file, prints no value and writes a 1; the next one prints that 1, so the phone is
  // ready at the second asking.
  program(
    'platform-tools/adb',
    `printf '%s\\n' "$*" >> '${log}'
case "$*" in
  devices) printf 'List of devices attached\\nemulator-5554\\tdevice\\n' ;;
  *"avd name") printf 'Pixel_6\\nOK\\n' ;;
  *boot_completed) cat '${started}' && exit; printf 1 > '${started}' ;;
esac`,
  );
  vi.stubEnv('ANDROID_HOME', sdk);
  const phones = (await daemon.get('/v1/simulators?refresh=1')).body.data;
  expect(phones.android.devices).toEqual([{ id: 'Pixel_6', name: 'Pixel 6', booted: true }]);
  // Phones for iOS exist on a Mac alone, and there just if some are set up.
  expect(phones.ios.available).toBe(process.platform === 'darwin' && phones.ios.devices.length > 0);

  const open = (url: string) => daemon.post('/v1/simulators/open', { platform: 'android', url });
  // The quote would end the argument in the phone's shell, and what follows it would run as a
  // command of its own.
  expect((await open("http://localhost:8081/?a=1&b='; reboot")).status).toBe(200);
  const calls = readFileSync(log, 'utf8');
  // Makes port 8081 of the phone lead to this computer, without which localhost would mean the
  // phone itself.
  expect(calls).toContain('reverse tcp:8081 tcp:8081');
  // Inside single quotes a quote is written as '\'': close, an escaped quote, open again. So b=';
  // reboot stays one piece of text. String.raw keeps the backslash as it is typed.
  expect(calls).toContain(String.raw`-d 'http://localhost:8081/?a=1&b='\''; reboot'`);
  const missing = await open('exp://localhost:8081');
  expect(missing.status).toBe(409);
  // The answer names the phone, so that the caller knows where Expo Go is missing.
  expect(missing.body.error.details).toMatchObject({ code: 'expo_go_missing', device: { id: 'Pixel_6' } });
  expect((await open('file:///etc/passwd')).status).toBe(409);

  // A new phone: its system is downloaded, which asks for a licence, and then it is made.
  const create = () => daemon.post('/v1/simulators/create', { platform: 'android' });
  expect((await create()).body.error.message).toMatch(/missing its command-line tools/);
  // Reads one line of input before it goes on, as the real tool does for its licence, and logs
  // that answer with the package.
  program('cmdline-tools/9.0/bin/sdkmanager', `read answer; echo "$answer $2" >> '${log}'`);
  // The reason comes first and a warning after it, so taking the last line of the error output
  // would show the wrong one.
  const failure = 'echo "No space left" >&2; echo "WARNING: avdmanager is deprecated" >&2; exit 1';
  program('cmdline-tools/9.0/bin/avdmanager', failure);
  expect((await create()).body.error.message).toBe('No space left');
  program('cmdline-tools/9.0/bin/avdmanager', `read answer; echo "$answer $*" >> '${log}'`);
  expect((await create()).body.data).toEqual({ name: 'Brimlet_Test_Phone' });
  // The system image has to be there before the phone is made from it, so the two lines must
  // follow each other: y for the licence, then no to the question of avdmanager.
  expect(readFileSync(log, 'utf8')).toMatch(
    /^y system-images;android-34.*\nno create avd --name Brimlet_Test_Phone/m,
  );
});
