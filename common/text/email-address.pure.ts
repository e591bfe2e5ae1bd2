const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** What every form says of a text that is no e-mail address; null when it is one. */
export const emailProblem = (text: string): string | null =>
  ADDRESS.test(text.trim()) ? null : 'Please enter a valid email address';
