import type { ComponentProps } from 'react';
import { layGround } from './picture-ground';

/** A picture that people or agents made, on a ground that it can be seen on. */
export function Picture({ alt, ...rest }: ComponentProps<'img'> & { alt: string }) {
  // biome-ignore lint/performance/noImgElement: it lies at any address, and is shown as it was made
  return <img alt={alt} {...rest} onLoad={layGround} />;
}
