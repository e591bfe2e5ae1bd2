import { PLATFORM_LIMITS } from '@/common/tasks/planning-rules.pure';

/** For an agent that is at work already: what it does when its step turns out to need one of these. */
export const platformLimitBlock = (): string =>
  [
    'IF THIS STEP TURNS OUT TO NEED SOMETHING THIS RUNTIME CANNOT DO, STOP AND SAY SO.',
    "The owner's app runs as a request that is answered and then ends. So it cannot do:",
    ...PLATFORM_LIMITS.map((limit) => `  - ${limit}`),
    'Do not build a version that will run into one of these, and do not put something smaller in its place',
    'without saying so. Both pass every check on this machine and then fail in front of customers,',
    'where the owner cannot read the reason.',
    '',
    'Say which part needs it, name an outside service that does it,',
    'and ask for what you need to use that service:',
    '```',
    'brimlet ask "To do X we need <service>. It costs about <price>. Shall I set it up?" --type approval',
    '```',
    'Do the rest of the step as usual, and report what is left waiting.',
  ].join('\n');
