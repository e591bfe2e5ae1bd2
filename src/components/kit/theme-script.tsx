import { SESSION_COOKIE } from '@/common/session-cookie';

/**
 * Runs before the first paint. It decides for light or dark, as `followTheme` does, and notes whether a
 * session is stored: every page is the same file for everybody, and no window may show the wrong theme or
 * a sign-in form to someone who is signed in, not even for a moment.
 */
const SCRIPT = `try{var t=localStorage.getItem("brimlet-theme")}catch(e){}
var d=document.documentElement.dataset;
d.theme=t==="dark"||(t!=="light"&&matchMedia("(prefers-color-scheme: dark)").matches)?"dark":"light";
d.session=/(^|; )${SESSION_COOKIE}(\\.0)?=/.test(document.cookie)?"stored":"none"`;

export function ThemeScript() {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: a constant of this module
  return <script dangerouslySetInnerHTML={{ __html: SCRIPT }} />;
}
