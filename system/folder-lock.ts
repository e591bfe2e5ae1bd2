import { resolve } from 'node:path';
import { serialQueue } from './serial-queue';

const queue = serialQueue();

/** One writer at a time in a folder: every change of a git repository goes through here. */
export function withFolderLock<T>(folder: string, task: () => Promise<T>): Promise<T> {
  return queue(resolve(folder), task);
}
