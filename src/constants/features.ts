/** Switches of the build; all are on unless the build says "false". */
export function isQuarnVisible(): boolean {
  return process.env.NEXT_PUBLIC_BRIMLET_QUARN_ENABLED !== 'false';
}

export function isWorkflowsEnabled(): boolean {
  return process.env.NEXT_PUBLIC_BRIMLET_WORKFLOWS_ENABLED !== 'false';
}

export function isQuarnPreviewFirstEnabled(): boolean {
  return process.env.NEXT_PUBLIC_BRIMLET_PREVIEW_FIRST_ENABLED !== 'false';
}
