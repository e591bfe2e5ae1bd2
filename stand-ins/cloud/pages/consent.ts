/*
 * Builds a page that asks for consent and posts the answer to `/connect/` followed by the id.
 * Names go into the markup through escapeHtml and the id into the script through scriptValue,
 * while the title is passed as it is because frame escapes it. After a good reply the browser
 * moves on to `next` if there is one, otherwise the second section replaces the first. A failed
 * reply shows its message and leaves the form usable.
 */
import { escapeHtml, frame, scriptValue } from './frame';

/**
 * `required` holds back Allow while the field is empty, but not Refuse, which is a plain button
 * and submits nothing. Where the field is left out, the script reads undefined and JSON.stringify
 * drops `api_key` from the body.
 */
const KEY_FIELD =
  '<label>API key<input id="key" type="password" autocomplete="off" required autofocus></label>';

/**
 * Stands for the page on which another company asks whether the project may use an account there. Some want a key for it,
 * which they have given the person before.
 */
export const consentPage = (id: string, app: string, project: string, asksKey: boolean) =>
  frame(
    `Connect ${app}`,
    `<section id="ask"><h1>Connect ${escapeHtml(app)}?</h1>
    <p>The project <strong>${escapeHtml(project)}</strong> wants to use your ${escapeHtml(app)} account.
    On this machine the connection is only simulated: nothing reaches ${escapeHtml(app)}.</p>
    <form>${asksKey ? KEY_FIELD : ''}<p class="error" role="alert"></p>
    <div class="pair"><button type="button" id="refuse">Refuse</button><button class="main">Allow</button></div></form></section>
    <section id="done" hidden><h1></h1><p>You can close this page and go back to Brimlet.</p></section>`,
    `async function answer(allow) {
      const reply = await fetch('/connect/' + ${scriptValue(id)}, {
        method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ allow, api_key: document.getElementById('key')?.value }),
      }).catch(() => null);
      const result = await reply?.json().catch(() => null);
      if (!reply?.ok) {
        document.querySelector('.error').textContent = result?.message ?? 'The local cloud did not answer. Try again.';
        return;
      }
      if (result.next) return location.replace(result.next);
      document.querySelector('#done h1').textContent = allow ? 'Connected' : 'Not connected';
      document.getElementById('ask').hidden = true;
      document.getElementById('done').hidden = false;
    }
    document.querySelector('form').addEventListener('submit', (event) => {
      event.preventDefault();
      answer(true);
    });
    document.getElementById('refuse').addEventListener('click', () => answer(false));`,
  );
