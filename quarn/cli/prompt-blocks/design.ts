/*
 * Supplies the instructions for turns that draw or style screens. `DESIGN_TOKENS` is put together
 * when the module loads; its sentence about making pictures goes through `onceBuilt` under the key
 * `image` and brings its own leading space, since the template has none there.
 */
import { onceBuilt } from '@/common/workspace/coming-commands';

/** For agents that make something people look at. */

export const DESIGN_TOKENS = `Design: this project has a brand and a design surface the owner looks at. Run \`brimlet design show\` before you draw or style anything. Use colours and fonts through the generated CSS variables, named \`--bm-<kind>-<role>\` as in \`var(--bm-color-primary)\`, and never copy their values: the owner changes the brand in one place. Pictures the owner gave as examples are in \`design/references\`; look at them first. An imported design file stands beside its pages as a description of frames and layers: take layout, text and spacing from it, and colours from the variables.${onceBuilt('image', ' When a page needs a picture, make one with `brimlet image generate "<what it shows>"` in place of a grey box.')} Screens that you propose before they are built, and variants for the owner to choose from, are files of their own: \`brimlet help design\` shows what each holds, and the owner sees nothing else of them. A screen is finished when its empty, loading and error states are drawn too and it holds up at the width of a phone.`;

/**
 * Shares the `designTokens` switch with `DESIGN_TOKENS`, yet `buildPrompt` places it later, after
 * the payment and computer blocks. It therefore has to make sense without the sentence before it.
 */
export const WORKING_PAGES = `MAKE THE SCREENS WORK. Pages of a design link to each other with real relative hrefs, every button does something one can see, forms can be filled in and sent. Made-up data is fine; a dead control is not.`;

/**
 * Depends on `proposalCanvas` alone, so a turn can get it with `designTokens` off.
 */
export const RECORD_PAGES = `RECORD EVERY PAGE YOU DRAW OR CHANGE, also one you only changed: \`brimlet artifact add <page> --kind design --promote\`, once for each page. The owner judges what was recorded, and a page that wasn't is a page nobody sees.`;
