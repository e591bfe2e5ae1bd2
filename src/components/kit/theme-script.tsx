/**
 * Decides for light or dark before the first paint, so that no window flashes in the other theme.
 * Says what `followTheme` says, in the few words that fit ahead of every script.
 */
const SCRIPT = `try{var t=localStorage.getItem("brimlet-theme")}catch(e){}
document.documentElement.dataset.theme=t==="dark"||(t!=="light"&&matchMedia("(prefers-color-scheme: dark)").matches)?"dark":"light"`;

export function ThemeScript() {
  // biome-ignore lint/security/noDangerouslySetInnerHtml: a constant of this module
  return <script dangerouslySetInnerHTML={{ __html: SCRIPT }} />;
}
