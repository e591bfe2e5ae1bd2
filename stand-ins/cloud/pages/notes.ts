/*
 * Builds small HTML pages as strings, handing `frame` a title, a body and, for the password page,
 * a script. Names and messages pass `escapeHtml` because they land in markup; the access token
 * passes `scriptValue` because it lands inside JavaScript. That script sends the password form
 * itself, with the token as bearer, and swaps the `ask` section for `done` only when the answer is
 * a success.
 */
import { escapeHtml, frame, scriptValue } from './frame';

/** A page that only says something. */
export const notePage = (title: string, text: string) =>
  frame(title, `<h1>${escapeHtml(title)}</h1><p>${escapeHtml(text)}</p>`);

export const documentsPage = (names: readonly string[]) => {
  // The name is encoded twice for two places: as a single path segment, so that a slash in "a/b"
  // becomes `%2F`, and as visible text.
  const links = names.map((name) => `<p><a href="/${encodeURIComponent(name)}">${escapeHtml(name)}</a></p>`);
  return frame('Documents', `<h1>Documents</h1>${links.join('')}`);
};

/** Where the link of a reset letter ends when no page of the app asked for it. */
export const newPasswordPage = (email: string, accessToken: string) =>
  frame(
    'Choose a new password',
    `<section id="ask"><h1>Choose a new password</h1><p>For <strong>${escapeHtml(email)}</strong></p>
    <form><label>New password<input name="password" type="password" minlength="6" required autofocus
      autocomplete="new-password" placeholder="At least 6 characters"></label>
    <p class="error" role="alert"></p><button class="main">Save password</button></form></section>
    <section id="done" hidden><h1>Your password is changed</h1><p>Go back to Brimlet and sign in with it.</p></section>`,
    `const form = document.querySelector('form');
    form.addEventListener('submit', async (event) => {
      event.preventDefault();
      const button = form.querySelector('button');
      button.disabled = true;
      const answer = await fetch('/auth/v1/user', {
        method: 'PUT',
        headers: { 'content-type': 'application/json', authorization: 'Bearer ' + ${scriptValue(accessToken)} },
        body: JSON.stringify({ password: form.password.value }),
      }).catch(() => null);
      button.disabled = false;
      if (answer?.ok) {
        document.getElementById('ask').hidden = true;
        document.getElementById('done').hidden = false;
        return;
      }
      const body = await answer?.json().catch(() => null);
      form.querySelector('.error').textContent = body?.msg ?? 'The local cloud did not answer. Try again.';
    });`,
  );
