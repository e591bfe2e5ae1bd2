import type { WheelEvent } from 'react';

/** For a row that shows no scrollbar, such as tabs: the wheel of most mice goes up and down alone. */
export const scrollSideways = ({ currentTarget, deltaY }: WheelEvent<HTMLElement>) => {
  currentTarget.scrollLeft += deltaY;
};
