export const bullets = (lines: readonly string[]) => lines.map((line) => `- ${line}`).join('\n');
