import { pathMemory } from './path-memory';

/** Single files that pages may read back, and only read: what the user attached, what an agent made. */
const readGrantedFiles = pathMemory('read-granted-files.json', 'read grants');

export const grantFileForRead = (filePath: string): void => readGrantedFiles.add(filePath);
export const isGrantedForRead = (filePath: string): boolean => readGrantedFiles.has(filePath);
