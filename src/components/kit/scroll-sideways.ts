import type { WheelEvent } from 'react';

/** For a row of tabs that shows no scrollbar: the wheel of most mice goes up and down alone. */
export const scrollSideways = ({ currentTarget, deltaY }: WheelEvent<HTMLElement>) => {
  currentTarget.scrollLeft += deltaY;
};
