import type { SVGProps } from 'react';

/** The product's mark: a bowl filled to the brim that reads as a b. */
export function BrimletMark({ size = 28, ...rest }: SVGProps<SVGSVGElement> & { size?: number }) {
  return (
    <svg aria-hidden="true" width={size} height={size} viewBox="0 0 32 32" {...rest}>
      <rect width="32" height="32" rx="7.5" fill="var(--bm-blue)" />
      <path d="M8 7h3.7v9.7H24a8 8 0 0 1-16 0Z" fill="#fff" />
      <circle cx="18.7" cy="11" r="3" fill="#fff" />
    </svg>
  );
}
