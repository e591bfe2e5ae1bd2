export interface ImageBrand {
  colors: readonly { role: string; value: string }[];
  style: string;
}

/** What is asked for, with the brand that the picture has to match. */
export function promptWithBrand(prompt: string, brand: ImageBrand | null): string {
  const parts = [
    brand?.colors.length &&
      `use this brand palette: ${brand.colors.map(({ role, value }) => `${role} ${value}`).join(', ')}`,
    brand?.style.trim() && `visual style: ${brand.style.trim()}`,
  ].filter(Boolean);
  return parts.length > 0 ? `${prompt.trim()}. Match the brand — ${parts.join('; ')}.` : prompt;
}
