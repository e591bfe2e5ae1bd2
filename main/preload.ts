import { contextBridge, ipcRenderer, webUtils } from 'electron';
import type { PageChannelReply } from '@/common/channels/reply';
import { buildWindowApi } from '@/common/channels/window-api';

/** The first window shows before all that answers its pages has loaded. */
const isUp = ipcRenderer.invoke('shell:is-up');

/** Runs in every window before the page's own scripts and leaves it the three window objects. */
const api = buildWindowApi({
  async request(channel, args) {
    await isUp;
    const reply: PageChannelReply = await ipcRenderer.invoke(channel, ...args);
    if ('failure' in reply) throw new Error(reply.failure);
    return reply.value;
  },
  subscribe(channel, listener) {
    const onPush = (_event: unknown, payload: unknown) => listener(payload);
    ipcRenderer.on(channel, onPush);
    return () => ipcRenderer.removeListener(channel, onPush);
  },
  versions: {
    node: process.versions.node,
    chrome: process.versions.chrome,
    desktop: process.versions.electron,
  },
  pathForFile: (file) => webUtils.getPathForFile(file),
});

for (const [name, members] of Object.entries(api)) contextBridge.exposeInMainWorld(name, members);
