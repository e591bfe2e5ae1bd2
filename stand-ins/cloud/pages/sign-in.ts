/*
 * Holds the page on which a desktop's sign-in is approved or refused. Its three sections, `who`,
 * `approve` and `end`, are shown one at a time. The first form sends nothing: it only copies the
 * e-mail into the second, and the request leaves on Approve or Cancel. The transaction is read
 * from the page's own address, so the page must be opened with `?transaction=` in it.
 */
import { frame } from './frame';

/** Where a person approves the sign-in of their desktop: who they are, then yes or no. */
const BODY = `
<section id="who">
  <h1>Sign in to Brimlet</h1>
  <p>Enter your e-mail address. A new address opens an account.</p>
  <form>
    <label>E-mail<input name="email" type="email" required autofocus autocomplete="email" placeholder="jane@example.com"></label>
    <label><span>Your name <small>for a new account</small></span><input name="name" autocomplete="name" placeholder="Jane Doe"></label>
    <button class="main">Continue</button>
  </form>
</section>
<section id="approve" hidden>
  <h1>Let Brimlet on this computer sign in?</h1>
  <p>It will use the account <strong id="address"></strong> and its projects.</p>
  <form>
    <label id="secret" hidden>Password<input name="password" type="password" autocomplete="current-password"></label>
    <p class="error" role="alert"></p>
    <div class="pair"><button type="button" id="cancel">Cancel</button><button class="main">Approve</button></div>
  </form>
</section>
<section id="end" hidden><h1></h1><p></p></section>`;

/**
 * `send` keeps the buttons disabled until the answer is in, so one decision is not posted twice. A
 * 404 or 409 ends the page, because the transaction can no longer be decided. On
 * `password_required` the hidden field is shown and focused; the first time no error appears, as
 * nobody has typed a password yet, and from the second time on the message is shown. With no
 * answer at all, `result` is empty and the last fallback text is used.
 */
const SCRIPT = `
const id = new URLSearchParams(location.search).get('transaction');
const part = (name) => document.getElementById(name);
const [who, approve] = document.querySelectorAll('form');
const show = (name) => { for (const one of ['who', 'approve', 'end']) part(one).hidden = one !== name; };
const end = (title, text) => {
  part('end').querySelector('h1').textContent = title;
  part('end').querySelector('p').textContent = text;
  show('end');
};
async function send(action, body) {
  const buttons = approve.querySelectorAll('button');
  buttons.forEach((button) => { button.disabled = true; });
  const answer = await fetch('/desktop-auth/transactions/' + encodeURIComponent(id) + '/' + action, {
    method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify(body),
  }).catch(() => null);
  const result = await answer?.json().catch(() => null);
  buttons.forEach((button) => { button.disabled = false; });
  if (answer?.ok) {
    if (result.next) location.replace(result.next);
    else if (action === 'approve') end('You are signed in', 'Go back to Brimlet. You can close this page.');
    else end('Sign-in cancelled', 'Nothing was shared. You can close this page.');
    return;
  }
  if (answer?.status === 404 || answer?.status === 409) return end('This sign-in is over', result.message);
  if (result?.error?.code === 'password_required') {
    const first = part('secret').hidden;
    part('secret').hidden = false;
    approve.password.focus();
    if (first) return;
  }
  approve.querySelector('.error').textContent = result?.message ?? result?.msg ?? 'The local cloud did not answer. Try again.';
}
who.addEventListener('submit', (event) => {
  event.preventDefault();
  part('address').textContent = who.email.value;
  show('approve');
  approve.querySelector('.main').focus();
});
approve.addEventListener('submit', (event) => {
  event.preventDefault();
  send('approve', { email: who.email.value, full_name: who.elements.name.value, password: approve.password.value });
});
part('cancel').addEventListener('click', () => send('refuse', {}));`;

/**
 * Built once, when the module loads. One string serves each visitor, since nothing about the
 * person or transaction is written into it.
 */
export const signInPage = frame('Sign in', BODY, SCRIPT);
