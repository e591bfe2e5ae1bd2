// @vitest-environment jsdom
import { setTimeout as sleep } from 'node:timers/promises';
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createRef } from 'react';
import { toast } from 'sonner';
import { afterEach, expect, test, vi } from 'vitest';
import { useOnceKnown } from '@/src/components/agents/use-default-model';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { ComposerField, type ComposerHandle } from './composer-field';
import type { PromptFile } from './prompt-files.pure';
import { PromptInput, PromptInputProvider, PromptInputSubmit, usePromptInput } from './prompt-input';
import { withWaitingFiles } from './unsent';
import { useQuestionFor } from './use-meant-for';

// Unmounts what a test rendered: a second field labelled Text left in the page would make
// getByLabelText throw in the next test.
afterEach(cleanup);

/**
 * Reads its text and files through usePromptInput, so it must stand inside a PromptInput. Its
 * one-line input shows the store's text without line breaks, and pressing a file's name puts the
 * same note on it each time.
 */
function Attached() {
  const { text, setText, files, annotate } = usePromptInput();
  return (
    <>
      <input aria-label="Text" value={text} onChange={({ target }) => setText(target.value)} />
      {files.map(({ id, filename }) => (
        <button key={id} type="button" onClick={() => annotate(id, 'the old one')}>
          {filename}
        </button>
      ))}
    </>
  );
}

test('files travel while the message is written, and a message waits for them', async () => {
  // jsdom has no object URLs, yet attaching a file makes one and letting go of it revokes one.
  URL.createObjectURL = () => 'blob:x';
  URL.revokeObjectURL = () => {};
  // Each conversion stays open under its file name until the test settles it, so files can arrive
  // or fail in a chosen order.
  const arrivals = new Map<string, { done: (file: PromptFile) => void; fail: (error: Error) => void }>();
  const convert = vi.fn(
    ({ filename }: PromptFile) =>
      new Promise<PromptFile>((done, fail) => void arrivals.set(filename, { done, fail })),
  );
  const onSubmit = vi.fn();
  const onError = vi.fn();
  const field = createRef<ComposerHandle>();
  render(
    <PromptInput early convert={convert} onSubmit={onSubmit} onError={onError}>
      <ComposerField ref={field} projectId="p" />
      <Attached />
      <PromptInputSubmit />
    </PromptInput>,
  );
  await userEvent.type(screen.getByLabelText('Text'), 'Like these');
  await userEvent.upload(
    screen.getByLabelText('Attach files'),
    ['a.png', 'b.png'].map((name) => new File(['x'], name)),
  );
  // With `early` both conversions have begun at the upload, before anything was submitted.
  expect([...arrivals.keys()]).toEqual(['a.png', 'b.png']);
  const submit = screen.getByRole('button', { name: 'Submit' });
  await userEvent.click(submit);
  expect(onError.mock.lastCall![0].message).toBe('Please wait for files to finish uploading');
  const text = screen.getByLabelText<HTMLInputElement>('Text');
  // While files are pending, submitting returns before it takes anything out of the store, so the
  // text stays.
  expect(text.value).toBe('Like these');
  // So does what is picked in the talk, however often.
  for (let i = 0; i < 2; i++) await act(async () => withWaitingFiles(field, vi.fn())('Go on'));
  // The first pick is put back above the text, as "Go on", a break and "Like these". At the second
  // the text already starts with "Go on", so it isn't added again.
  expect(text.value).toBe('Go onLike these');
  await userEvent.clear(text);
  await userEvent.type(text, 'Like these');

  // What `convert` resolves with has an id and address of its own; these, and not the
  // attachment's, are expected in the sent message.
  const file = {
    type: 'file',
    id: '1',
    filename: 'a.png',
    mediaType: '',
    url: 'https://files/a.png',
  } as const;
  arrivals.get('a.png')!.done(file);
  arrivals.get('b.png')!.fail(new Error('Failed to upload b.png'));
  // The file that failed leaves the prompt by itself. Were it still there, the second press of
  // Submit could not send a.png alone.
  await waitFor(() => expect(screen.queryByText('b.png')).toBeNull());
  expect(onError.mock.lastCall![0].message).toBe('Failed to upload b.png');
  // The note is added after a.png has been converted, so the expected message shows that a later
  // note still reaches the finished file.
  await userEvent.click(screen.getByText('a.png'));
  await userEvent.click(submit);
  await waitFor(() => expect(onSubmit).toHaveBeenCalled());
  expect(onSubmit.mock.calls[0]![0]).toEqual({
    text: 'Like these',
    files: [{ ...file, note: 'the old one' }],
  });
  // Two files, two calls: neither the note nor the sending converted a.png again.
  expect(convert).toHaveBeenCalledTimes(2);
});

test('a file dropped anywhere is attached, but not behind a dialog', () => {
  URL.createObjectURL = () => 'blob:x';
  URL.revokeObjectURL = () => {};
  // React writes aria-hidden as "false" when uncovered, and the drop handler looks for an ancestor
  // with "true", so the bare presence of the attribute hides nothing.
  const page = (covered: boolean) => (
    <div aria-hidden={covered}>
      <PromptInput globalDrop onSubmit={() => {}}>
        <Attached />
      </PromptInput>
    </div>
  );
  const drop = (name: string) => {
    // Without "Files" among the types the handler would ignore the drop and leave it uncancelled.
    const dataTransfer = { types: ['Files'], files: [new File(['x'], name)] };
    // Not left to the browser, which would open the file.
    expect(fireEvent.drop(document.body, { dataTransfer })).toBe(false);
  };
  // The form stays mounted through both drops: whether it is covered is looked up at each drop,
  // not when the listener is added.
  const { rerender } = render(page(true));
  drop('unseen.png');
  rerender(page(false));
  drop('a.png');
  screen.getByText('a.png');
  expect(screen.queryByText('unseen.png')).toBeNull();
});

/** Sends once it knows something that it never gets to know. */
function Waiting({ keeps, onSent }: { keeps: boolean; onSent: () => void }) {
  // The value stays null, so `known` never resolves here and `onSent` must not run. What brings
  // the text back is its rejection once the component is gone, which leads the form to put back
  // what it took.
  const known = useOnceKnown<string>(null);
  const send = async ({ text }: { text: string }) => {
    if (keeps) keepDraft('here', text);
    await known();
    onSent();
  };
  return (
    <PromptInputProvider draft="here">
      <PromptInput onSubmit={send}>
        <Attached />
        <PromptInputSubmit />
      </PromptInput>
    </PromptInputProvider>
  );
}

// With `keeps` the sender writes the draft itself before it waits. The text must then stand there
// once, not twice; without it, putting back is what restores the draft.
test.each([false, true])('a message that still waits as its page is left is there again', async (keeps) => {
  const onSent = vi.fn();
  // Kept before rendering, because the store reads the draft for its first state.
  keepDraft('here', 'A shop');
  const { unmount } = render(<Waiting keeps={keeps} onSent={onSent} />);
  await userEvent.click(screen.getByRole('button', { name: 'Submit' }));
  // The field is emptied at once, although the sending still waits.
  expect(screen.getByLabelText<HTMLInputElement>('Text').value).toBe('');
  unmount();
  // A timer runs after the pending promise callbacks, so the rejection has been handled by the
  // time the draft is read.
  await sleep(0);
  expect([readDraft('here'), onSent.mock.calls]).toEqual(['A shop', []]);
});

test('what fails after its writer came back stands in the field that is there now', async () => {
  const told = vi.spyOn(toast, 'error');
  // Does nothing until `send` is called, which swaps in the rejecting function of that one
  // promise.
  let refuse = (_: Error) => {};
  const send = () => new Promise<void>((_, reject) => (refuse = reject));
  // Rendered twice, this gives two separate stores that have just the draft's name in common.
  const page = (
    <PromptInputProvider draft="there">
      <PromptInput onSubmit={send}>
        <Attached />
        <PromptInputSubmit />
      </PromptInput>
    </PromptInputProvider>
  );
  keepDraft('there', 'A shop');
  const { unmount } = render(page);
  await userEvent.click(screen.getByRole('button', { name: 'Submit' }));
  unmount();
  // The new field starts empty: taking the message for sending had also emptied its draft.
  render(page);
  const field = screen.getByLabelText<HTMLInputElement>('Text');
  await userEvent.type(field, 'A bakery');
  // Rejects the send of the first form, which is gone by now. Its store therefore returns the text
  // to the draft instead of setting its own state, and the draft hands it to the field now shown.
  refuse(new Error('No connection.'));
  // What comes back goes above what was written meanwhile, with a break between them.
  await waitFor(() => expect(readDraft('there')).toBe('A shop\nA bakery'));
  expect(told).toHaveBeenCalledWith('Your message wasn’t sent', {
    description: expect.stringContaining('No connection.'),
  });
  // A field of one line shows no breaks.
  expect(field.value).toBe('A shopA bakery');
});

test('an offered text leaves what is written, and gives way to the next one', async () => {
  const field = createRef<ComposerHandle>();
  render(
    <PromptInput onSubmit={() => {}}>
      <ComposerField ref={field} projectId="p" />
      <Attached />
    </PromptInput>,
  );
  const text = screen.getByLabelText<HTMLInputElement>('Text');
  // `fill` is called from outside any React event, so `act` is needed for the new text to be in
  // the field when it is read.
  const offer = (words: string) => act(() => field.current!.fill(words));
  offer('Add tests.');
  offer('Explain it.');
  // Nothing was written by hand, so the second offer takes the place of the first instead of
  // joining it.
  expect(text.value).toBe('Explain it.');
  await userEvent.clear(text);
  await userEvent.type(text, 'Only the cart');
  // Now there are written words: both offers go below them, and the second again replaces just the
  // first.
  offer('Add tests.');
  offer('Explain it.');
  // A field of one line shows no break.
  expect(text.value).toBe('Only the cartExplain it.');
});

test('whoever presses beside the field writes in it, but not who marks what stands there or is led elsewhere', async () => {
  render(
    <>
      <input aria-label="Answer" />
      <PromptInput aria-label="Ask" onSubmit={() => {}}>
        <ComposerField projectId="p" />
        <p>Sent when the agent is done</p>
        <button type="button" onClick={() => screen.getByLabelText('Answer').focus()}>
          Needs you
        </button>
      </PromptInput>
    </>,
  );
  // A form has this role only with an accessible name, here the aria-label that PromptInput passes
  // on to it.
  const form = screen.getByRole('form');
  // With text marked the selection isn't collapsed, and the click on the form must leave the focus
  // where it is.
  getSelection()!.selectAllChildren(screen.getByText(/^Sent when/));
  fireEvent.click(form);
  expect(document.activeElement).toBe(document.body);
  // With nothing marked, the same click moves the focus: the body has it, and the body contains
  // the form.
  getSelection()!.empty();
  fireEvent.click(form);
  expect(document.activeElement).toBe(screen.getByRole('textbox', { name: 'Message' }));
  // The button's own handler runs before the click bubbles to the form. By then the focus is in
  // Answer, which doesn't contain the form, so the form doesn't pull it back.
  fireEvent.click(screen.getByRole('button', { name: 'Needs you' }));
  expect(document.activeElement).toBe(screen.getByLabelText('Answer'));
});

test('what is sent before its page can send it stays kept until it goes out', async () => {
  // Replaced once the form calls `ready`; calling it earlier would open nothing.
  let open = () => {};
  const ready = () => new Promise<void>((done) => (open = done));
  const onSubmit = vi.fn();
  render(
    <PromptInputProvider draft="early">
      <PromptInput ready={ready} onSubmit={onSubmit}>
        <Attached />
        <PromptInputSubmit />
      </PromptInput>
    </PromptInputProvider>,
  );
  const field = screen.getByLabelText<HTMLInputElement>('Text');
  await userEvent.type(field, 'Sell it');
  await userEvent.click(screen.getByRole('button', { name: 'Submit' }));
  // The store holds the taken text while `ready` is open, and the draft is built from held and
  // written text together: "Sell it" and an empty field give "Sell it".
  expect([field.value, readDraft('early')]).toEqual(['', 'Sell it']);
  expect(onSubmit).not.toHaveBeenCalled();
  open();
  await waitFor(() => expect(onSubmit.mock.lastCall?.[0].text).toBe('Sell it'));
  // A wait of its own, since the draft is emptied by an effect that follows the render in which
  // the held text is dropped.
  await waitFor(() => expect(readDraft('early')).toBe(''));
});

test('files wait with the text until they are sent', async () => {
  URL.createObjectURL = () => 'blob:x';
  URL.revokeObjectURL = () => {};
  const onSubmit = vi.fn();
  const page = (
    <PromptInputProvider draft="with files">
      <PromptInput onSubmit={onSubmit}>
        <Attached />
        <PromptInputSubmit />
      </PromptInput>
    </PromptInputProvider>
  );
  const first = render(page);
  await userEvent.upload(screen.getByLabelText('Attach files'), new File(['x'], 'plan.pdf'));
  // Adds the note, which has to be kept along with the file.
  await userEvent.click(screen.getByText('plan.pdf'));
  first.unmount();
  const second = render(page);
  // Kept files are read asynchronously, so they appear some time after the first render.
  await screen.findByText('plan.pdf');
  await userEvent.click(screen.getByRole('button', { name: 'Submit' }));
  await waitFor(() => expect(onSubmit).toHaveBeenCalled());
  // Matched in part: the id is made anew on each attaching, and the address is the file's content
  // as a data URL.
  expect(onSubmit.mock.lastCall![0].files).toMatchObject([{ filename: 'plan.pdf', note: 'the old one' }]);
  second.unmount();
  render(page);
  // Gives the reading of kept files time to finish. Without it the check for absence would pass
  // even if the sent file were about to come back.
  await act(() => sleep(0));
  expect(screen.queryByText('plan.pdf')).toBeNull();
});

test('what is picked in the talk takes the waiting files along, and leaves what is written', async () => {
  URL.createObjectURL = () => 'blob:x';
  URL.revokeObjectURL = () => {};
  const field = createRef<ComposerHandle>();
  const said = vi.fn();
  // The first message that reaches the form fails, the later ones go out.
  const onSubmit = vi.fn().mockRejectedValueOnce(new Error('Offline'));
  render(
    <PromptInput onSubmit={onSubmit} question={{ id: 'colour' }}>
      <ComposerField ref={field} projectId="p" />
      <Attached />
    </PromptInput>,
  );
  const pick = (words: string) => act(async () => withWaitingFiles(field, said)(words));
  const text = screen.getByLabelText<HTMLInputElement>('Text');
  await userEvent.type(text, 'Mine');
  await pick('Add a logo');
  // Without files `sendWithFiles` is absent, so the words go to `said` and the form isn't
  // submitted.
  expect([said.mock.calls, onSubmit.mock.calls]).toEqual([[['Add a logo']], []]);

  await userEvent.upload(screen.getByLabelText('Attach files'), new File(['x'], 'prices.csv'));
  await pick('Import them');
  // What couldn't be sent stands there with its file.
  await waitFor(() => expect(text.value).toBe('Import themMine'));
  // Clearing the text leaves the returned file attached, so the next pick goes through the form
  // again.
  await userEvent.clear(text);
  await userEvent.type(text, 'Mine');
  await pick('Import them');
  await waitFor(() => expect(onSubmit).toHaveBeenCalledTimes(2));
  // A question is open all along, yet words picked elsewhere are sent without `answers`; those
  // belong to what was written in the field.
  const { answers, ...sent } = onSubmit.mock.lastCall![0];
  expect([answers, sent]).toMatchObject([
    undefined,
    { text: 'Import them', files: [{ filename: 'prices.csv' }] },
  ]);
  // Taking other words leaves the field's own text, and `said` still has just the call from before
  // there was a file.
  expect([text.value, said.mock.calls.length]).toEqual(['Mine', 1]);
});

test('words begun before an agent asked are no answer; those begun since, left here earlier, or written before it was read, are', async () => {
  const onSubmit = vi.fn();
  // Undefined says that no question is open, null that this isn't known yet, so both are passed on
  // as they are. A new `draft` changes the key and mounts a fresh store; the same one keeps it.
  const prompt = (id?: string | null, draft?: string) => (
    <PromptInputProvider key={draft} draft={draft}>
      <PromptInput question={id ? { id } : (id as null | undefined)} onSubmit={onSubmit}>
        <Attached />
        <PromptInputSubmit />
      </PromptInput>
    </PromptInputProvider>
  );
  // The mock records a call before it rejects, so this also reads what a refused message was meant
  // for.
  const send = async () => {
    await userEvent.click(screen.getByRole('button', { name: 'Submit' }));
    return onSubmit.mock.lastCall?.[0].answers;
  };
  const { rerender } = render(prompt());
  await userEvent.type(screen.getByLabelText('Text'), 'Back up');
  // The question arrives when "Back up" already stands there; typing on doesn't turn the whole
  // into an answer.
  rerender(prompt('which size'));
  await userEvent.type(screen.getByLabelText('Text'), ' the recordings');
  // Nor does a second try answer it.
  onSubmit.mockRejectedValueOnce(new Error('Not now.'));
  expect(await send()).toBeUndefined();
  expect(await send()).toBeUndefined();
  // The second try went out and emptied the field, so this text is begun with the question open.
  await userEvent.type(screen.getByLabelText('Text'), 'Large');
  expect(await send()).toBe('which size');

  // This text is there before its page is rendered, so nobody saw it begun without a question, and
  // it counts as an answer.
  keepDraft('left', 'Small');
  rerender(prompt(undefined, 'left'));
  rerender(prompt('which size', 'left'));
  expect(await send()).toBe('which size');

  // Whoever looks at another page in the middle goes on with the same message.
  rerender(prompt(undefined, 'half'));
  await userEvent.type(screen.getByLabelText('Text'), 'Back up');
  rerender(prompt('which size', 'half'));
  // Leaving mounts another store. That the words came before the question must be remembered with
  // the draft's name, or coming back would make them an answer.
  rerender(prompt(null, 'elsewhere'));
  rerender(prompt(null, 'half'));
  rerender(prompt('which size', 'half'));
  expect(await send()).toBeUndefined();

  // An input method hands over the first words once they are chosen.
  rerender(prompt(undefined, 'in Kanji'));
  // The store's text is still empty here. The form counts a running composition as written text,
  // so the message is begun before the question comes.
  fireEvent.compositionStart(screen.getByLabelText('Text'));
  rerender(prompt('which size', 'in Kanji'));
  fireEvent.change(screen.getByLabelText('Text'), { target: { value: '庭' } });
  fireEvent.compositionEnd(screen.getByLabelText('Text'));
  expect(await send()).toBeUndefined();

  // Nobody knew yet that one waits.
  rerender(prompt(null, 'led here'));
  // Typed while the question is null, and so not taken as begun without one.
  await userEvent.type(screen.getByLabelText('Text'), 'Small');
  rerender(prompt('which size', 'led here'));
  expect(await send()).toBe('which size');
});

test('an answer finds its question also when a second one came before it was sent', () => {
  const size = { id: 'which size' };
  const { result, rerender } = renderHook(useQuestionFor<{ id: string }>, {
    initialProps: size as { id: string } | undefined,
  });
  // The question is gone from the props, but text begun for it may still be unsent, so its id must
  // go on leading to the same object.
  rerender(undefined);
  expect(result.current('which size')).toBe(size);
  expect(result.current(undefined)).toBeUndefined();
});
