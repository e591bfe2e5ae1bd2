import { id, listIn, type Read, record, textOr, texts } from './schema';

const GeneratedImage = record({ publicUrl: id(), filename: textOr('') });

/** Pictures that the cloud drew, and what its model said besides. */
export const GeneratedImages = record({ images: listIn(GeneratedImage), texts: texts() });

export type GeneratedImage = Read<typeof GeneratedImage>;
export type GeneratedImages = Read<typeof GeneratedImages>;
