import { REPORTED_STYLES } from '@/common/design/frame-messages';
import type { PageOutline } from '@/common/design/page-outline.pure';
import { outlineOf } from './design-edits.pure';
import { inspectPage } from './page-inspector';
import { addToPage, callInPage } from './preview-files.pure';

/** The inspector as a program, for a page that has loaded already. */
export const inspectorProgram = (nonce: string, shown: PageOutline = []): string =>
  callInPage(inspectPage, nonce, REPORTED_STYLES, shown);

/** The inspector for a page on its way out. It stands at the end, so that the page has been drawn when it starts. */
const inspectorScript = (nonce: string, shown: PageOutline): string =>
  `<script data-bm-inspector>${inspectorProgram(nonce, shown)}</script>`;

export const injectInspector = (html: string, nonce: string): string =>
  addToPage(html, inspectorScript(nonce, outlineOf(html)));
