import { REPORTED_STYLES } from '@/common/design/frame-messages';
import { inspectPage } from './page-inspector';
import { addToPage, callInPage } from './preview-files.pure';

/** The inspector as a program, for a page that has loaded already. */
export const inspectorProgram = (nonce: string): string => callInPage(inspectPage, nonce, REPORTED_STYLES);

/** The inspector for a page on its way out. It stands at the end, so that the page has been drawn when it starts. */
const inspectorScript = (nonce: string): string =>
  `<script data-bm-inspector>${inspectorProgram(nonce)}</script>`;

export const injectInspector = (html: string, nonce: string): string =>
  addToPage(html, inspectorScript(nonce));
