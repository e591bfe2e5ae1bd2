/** Plays the Brimlet extension for tests: connects to the app, and does in the tab in front what it is asked for. */

const [port, tokenPort] = chrome.runtime.getManifest().description.split(',');
const BORDER = 'agent-border';

/**
 * Resolves only when the socket closes, so the loop below holds one connection at a time. Each
 * connection fetches the token anew and sends it in its first message.
 */
async function connect() {
  const token = await (await fetch(`http://127.0.0.1:${tokenPort}/token`)).text();
  const socket = new WebSocket(`ws://127.0.0.1:${port}`);
  socket.onopen = () => socket.send(JSON.stringify({ type: 'hello', token, extensionVersion: '1.2.3' }));
  socket.onmessage = async ({ data }) => {
    const { id, action, params } = JSON.parse(data);
    if (!id) return;
    // Each action has to return a promise, as `then` is called on its result. A failed one becomes
    // an error reply, and the connection stays open.
    const reply = await ACTIONS[action](params).then(
      (done) => ({ status: 'ok', data: done ?? {} }),
      (error) => ({ status: 'error', data: { error: error.message } }),
    );
    socket.send(JSON.stringify({ id, ...reply }));
  };
  await new Promise((closed) => {
    socket.onclose = closed;
  });
}

/**
 * Tries again 200 ms after a failed fetch as well as after a closed socket, so the app may start
 * later than the browser.
 */
async function stayConnected() {
  for (;;) {
    await connect().catch(() => {});
    await new Promise((done) => setTimeout(done, 200));
  }
}

const current = async () => (await chrome.tabs.query({ active: true, lastFocusedWindow: true }))[0].id;

async function evaluate(code) {
  const target = { tabId: await current() };
  // Attaching fails when an earlier call already attached to this tab. The command below works
  // then, and fails by itself if nothing is attached.
  await chrome.debugger.attach(target, '1.3').catch(() => {});
  const { result, exceptionDetails } = await chrome.debugger.sendCommand(target, 'Runtime.evaluate', {
    expression: code,
    returnByValue: true,
    awaitPromise: true,
  });
  // What the page's code throws comes back as a result, not as a rejection.
  if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
  return result.value;
}

async function load(tabId, url) {
  // Listens before the update, or a quick page could be complete before anyone hears of it.
  const loaded = new Promise((done) => {
    const listen = (id, { status }, tab) => {
      // A tab that has just been opened still loads the browser's own page.
      if (id !== tabId || status !== 'complete' || /^(chrome|about):/.test(tab.url)) return;
      chrome.tabs.onUpdated.removeListener(listen);
      done();
    };
    chrome.tabs.onUpdated.addListener(listen);
  });
  await chrome.tabs.update(tabId, { url });
  await loaded;
  return { title: (await chrome.tabs.get(tabId)).title };
}

/**
 * A selector wins over a ref. The ref `save` gives `document.querySelector("#save")`.
 */
const element = ({ ref, selector }) => `document.querySelector(${JSON.stringify(selector ?? `#${ref}`)})`;

const ACTIONS = {
  listTabs: async () => ({ tabs: await chrome.tabs.query({}) }),
  createTab: (params) => chrome.tabs.create(params),
  switchTab: ({ tabId }) => chrome.tabs.update(tabId, { active: true }),
  closeTab: ({ tabId }) => chrome.tabs.remove(tabId),
  navigate: async ({ url }) => load(await current(), url),
  snapshot: async () => ({
    snapshot: await evaluate(
      `[...document.querySelectorAll('[id]')].map(({ id, localName }) => '[@' + id + '] ' + localName).join('\\n')`,
    ),
    more: true,
  }),
  click: (params) => evaluate(`${element(params)}.click()`),
  fill: (params) => evaluate(`${element(params)}.value = ${JSON.stringify(params.text)}`),
  evalJs: async ({ code }) => ({ result: await evaluate(code) }),
  showAgentActivityBorder: ({ color }) =>
    evaluate(`document.documentElement.setAttribute('${BORDER}', ${JSON.stringify(color)})`),
  hideAgentActivityBorder: () => evaluate(`document.documentElement.removeAttribute('${BORDER}')`),
};

void stayConnected();
