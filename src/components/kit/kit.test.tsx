// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { icons } from 'lucide-react';
import { Activity, type ReactElement, useState } from 'react';
import { toast } from 'sonner';
import { afterEach, expect, test, vi } from 'vitest';
import { APP_TYPE_META } from '@/common/apps/app-kinds';
import { ROLES } from '@/common/tasks/roles.pure';
import { CATEGORY_META, INFRA_OPTIONS } from '@/common/tasks/task-vocabulary.pure';
import { Button } from './button';
import { Input, NumberInput, OptionalNumberInput, Textarea, unreadableField, ValueInput } from './field';
import { IconRenderer } from './icon-renderer';
import { Modal } from './modal';
import { OverlayDrawer } from './overlay-drawer';
import { Menu, MenuCheckboxItem, MenuContent, MenuItem, MenuTrigger } from './popover';
import { isShortcut, shortcutKey } from './shortcut';
import { SpeakRegion, speak } from './speak';
import { SegmentedChoice, SegmentedTabs } from './tabs';
import { LEAVING, useBusyWith } from './use-busy';
import { useChosen } from './use-chosen';
import { clampPane, largestPane, storedRatio } from './use-resizable-pane';
import { useTry } from './use-try';

// Testing Library does this by itself only where the runner's hooks are global. Without it the
// boxes of earlier tests would stay in the document, and looking for “Wish” would find several.
afterEach(cleanup);

test('no shortcut changes the page behind a dialog', () => {
  const onKey = vi.fn();
  // It has to be the window, the last stop of an event that bubbles: React halts the native event
  // at the container where it listens, so a listener further in could hear it even though the
  // dialog had stopped it.
  window.addEventListener('keydown', onKey);
  render(
    <Modal title="New task" onClose={() => {}}>
      <Input aria-label="Wish" />
    </Modal>,
  );
  fireEvent.keyDown(screen.getByLabelText('Wish'), { key: 'n', ctrlKey: true });
  expect(onKey).not.toHaveBeenCalled();
  // `cleanup` knows nothing of listeners added by hand, so this one would go on hearing the keys
  // of later tests.
  window.removeEventListener('keydown', onKey);
});

test('a shortcut is the same key on keyboards of other alphabets', () => {
  // A letter of another alphabet gives way to the place of the key: “л” on `KeyK` counts as k, “б”
  // on `Comma` as a comma. A Latin letter counts as what it says and not by its place, so Z on
  // `KeyY` is z, and “ö” stays itself. Names such as `ArrowUp` are put in lower case.
  const pressed = [
    { key: 'л', code: 'KeyK' },
    { key: 'б', code: 'Comma' },
    { key: 'Z', code: 'KeyY' },
    { key: 'ö', code: 'Semicolon' },
    { key: 'ArrowUp', code: 'ArrowUp' },
  ];
  expect(pressed.map(shortcutKey)).toEqual(['k', ',', 'z', 'ö', 'arrowup']);
});

test.each([
  ['MacIntel', false],
  ['Win32', true],
])('Ctrl is the key of shortcuts only where texts have no use for it: %s', (platform, expected) => {
  // The platform is a getter, so it can't simply be assigned; the spy replaces it until
  // `mockRestore`, or later tests would run on a pretended Windows.
  const own = vi.spyOn(navigator, 'platform', 'get').mockReturnValue(platform);
  // On a Mac, text fields use Ctrl with letters to move and delete, so there it is left to them.
  // The Command key counts on both platforms.
  expect(isShortcut({ ctrlKey: true, metaKey: false })).toBe(expected);
  expect(isShortcut({ ctrlKey: false, metaKey: true })).toBe(true);
  own.mockRestore();
});

test('Escape closes what lies in front of a drawer before the drawer', async () => {
  const onClose = vi.fn();
  render(
    <OverlayDrawer open onClose={onClose} label="Details">
      <RenameFromMenu />
    </OverlayDrawer>,
  );
  // The menu opens inside the drawer, so two layers are now waiting for Escape. One press may
  // close one layer: after the first the menu is gone and `onClose` is still untouched, after the
  // second it has been called once.
  await userEvent.click(screen.getByText('Options'));
  await userEvent.keyboard('{Escape}');
  expect(screen.queryByRole('menu')).toBeNull();
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test('a drawer takes the focus, keeps it, and gives it back', async () => {
  const onClose = vi.fn();
  // Both states are drawn by one function, so a rerender changes `open` and nothing else. The
  // button outside remains the same element, which is what lets the focus come back to it.
  const view = (open: boolean) => (
    <>
      <button type="button">before</button>
      <OverlayDrawer open={open} onClose={onClose} label="Details">
        <button type="button">first</button>
        <button type="button">last</button>
      </OverlayDrawer>
    </>
  );
  const { rerender } = render(view(false));
  screen.getByText('before').focus();
  rerender(view(true));
  const panel = screen.getByRole('dialog', { name: 'Details' });
  // The panel itself has the focus first, not a button in it. From there Shift and Tab go round to
  // the last button, and Tab from the last one to the first, so neither way leads out to “before”.
  expect(document.activeElement).toBe(panel);
  await userEvent.tab({ shift: true });
  expect(document.activeElement).toBe(screen.getByText('last'));
  await userEvent.tab();
  expect(document.activeElement).toBe(screen.getByText('first'));
  // Fired on the body and not in the panel: the drawer has to hear Escape even when the focus has
  // got lost outside it.
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(onClose).toHaveBeenCalledOnce();
  // `onClose` is a mock and changes nothing, so closing has to be played by the test, as the owner
  // of a drawer would do it.
  rerender(view(false));
  expect(document.activeElement).toBe(screen.getByText('before'));
});

function RenameFromMenu() {
  // Kept beside the menu and not in it: choosing an item closes the menu and unmounts its content,
  // and a dialog that lived in there would go with it.
  const [open, setOpen] = useState(false);
  return (
    <>
      <Menu>
        <MenuTrigger>Options</MenuTrigger>
        <MenuContent>
          <MenuItem onSelect={() => setOpen(true)}>Rename</MenuItem>
        </MenuContent>
      </Menu>
      {open ? (
        <Modal title="Rename" onClose={() => setOpen(false)}>
          <Input autoFocus aria-label="Name" />
        </Modal>
      ) : null}
    </>
  );
}

test('what is sent in a dialog does not send the form that the dialog was opened from', async () => {
  // `preventDefault` is needed because jsdom can't send forms and would complain. The outer form
  // matters because React lets events bubble along its own tree, even out of a portal: a submit in
  // the dialog would reach `onOuterSubmit` if nothing stopped it.
  const onSubmit = vi.fn((event) => event.preventDefault());
  const onOuterSubmit = vi.fn();
  render(
    <form onSubmit={onOuterSubmit}>
      <Modal title="Rename" onClose={() => {}}>
        <form onSubmit={onSubmit}>
          <Input aria-label="Name" />
        </form>
      </Modal>
    </form>,
  );
  // The form has one text field and no button, in which case Enter alone sends it.
  await userEvent.type(screen.getByRole('textbox'), 'Bakery{Enter}');
  expect(onSubmit).toHaveBeenCalledOnce();
  expect(onOuterSubmit).not.toHaveBeenCalled();
});

test('Ctrl and Enter send a long text as the button for it would, which may stand outside the form', async () => {
  const send = vi.fn();
  // The button stands in `action`, outside the form, and is tied to it by `form="wish"`. The
  // shortcut has to find it there to know that sending is disabled.
  const dialog = (busy: boolean) => (
    <Modal
      title="Ask for changes"
      onClose={() => {}}
      action={
        <Button type="submit" form="wish" disabled={busy}>
          Send back
        </Button>
      }
    >
      <form
        id="wish"
        onSubmit={(event) => {
          event.preventDefault();
          send();
        }}
      >
        <Textarea aria-label="Wish" />
      </form>
    </Modal>
  );
  const { rerender } = render(dialog(true));
  // The plain Enter writes a new line. The one with Ctrl would send, but does nothing while the
  // button is disabled.
  await userEvent.type(screen.getByLabelText('Wish'), 'Blue{Enter}{Control>}{Enter}{/Control}');
  expect(send).not.toHaveBeenCalled();
  rerender(dialog(false));
  // Goes to whatever has the focus, so it also shows that the text box kept it through the
  // rerender.
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  expect(send).toHaveBeenCalledOnce();
  // Three presses of Enter, one line break: neither of the two with Ctrl may write into the text.
  expect(screen.getByLabelText<HTMLTextAreaElement>('Wish').value).toBe('Blue\n');
});

test('a dialog that a menu opened can be written in at once, and leads back to the menu', async () => {
  render(<RenameFromMenu />);
  // Nothing here is clicked, as the way by keyboard is the one that moves the focus: Tab reaches
  // the trigger, Enter opens the menu on its first item, and Enter again chooses it.
  await userEvent.tab();
  await userEvent.keyboard('{Enter}');
  await screen.findByRole('menuitem');
  await userEvent.keyboard('{Enter}');
  await screen.findByRole('dialog', { name: 'Rename' });
  // Typed without pointing at a box. If the closing menu took the focus back to its trigger, the
  // letters would miss the field.
  await userEvent.keyboard('new');
  expect(screen.getByLabelText<HTMLInputElement>('Name').value).toBe('new');
  await userEvent.keyboard('{Escape}');
  // The focus may return a moment after the dialog has gone, so this waits for it.
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByText('Options')));
});

function Wish({
  about,
  of,
  onClose,
  onCreate,
}: {
  about: string;
  of?: string;
  onClose: () => void;
  onCreate: () => void;
}) {
  // Also shown on the button, so a test can tell that a restored text reached this state and not
  // just the box.
  const [wish, setWish] = useState('');
  // Its box appears once `wish` has a letter in it, so a dialog has to cope with a field that was
  // not there when it opened.
  const [key, setKey] = useState('');
  return (
    <Modal
      title={about}
      about={of}
      onClose={onClose}
      footer={<Button onClick={onCreate}>Create “{wish}”</Button>}
    >
      <Input aria-label="Wish" value={wish} onChange={({ target }) => setWish(target.value)} />
      {wish ? (
        <ValueInput masked aria-label="Key" value={key} onChange={(e) => setKey(e.target.value)} />
      ) : null}
    </Modal>
  );
}

test('what was typed in a dialog outlives Escape, until it is sent, and stays with its dialog', async () => {
  // Opens a fresh dialog, which both closing and creating unmount. `close` may name `unmount`
  // before it is declared, as it isn't called until `render` has returned.
  const open = (about: string, of?: string) => {
    const close = () => unmount();
    const { unmount } = render(<Wish about={about} of={of} onClose={close} onCreate={close} />);
    return screen.getByLabelText<HTMLInputElement>('Wish');
  };
  open('New task');
  await userEvent.type(screen.getByLabelText('Wish'), 'A bakery');
  await userEvent.type(screen.getByLabelText('Key'), 'secret');
  await userEvent.keyboard('{Escape}');
  expect(screen.queryByRole('dialog')).toBeNull();

  // Another title starts empty, and so does the same title with another `about`: what was typed
  // belongs to the two together.
  expect(open('New card').value).toBe('');
  await userEvent.keyboard('{Escape}');
  expect(open('New task', 'another that looks the same').value).toBe('');
  await userEvent.keyboard('{Escape}');

  open('New task');
  // Waits for the name of the button, as the text may be put back after the first drawing. The
  // click counts as sending, so the next “New task” begins empty, where Escape would have kept the
  // words.
  await userEvent.click(await screen.findByRole('button', { name: 'Create “A bakery”' }));
  expect(open('New task').value).toBe('');
  // One letter is needed to make the box for the key appear at all; it must come up empty.
  await userEvent.type(screen.getByLabelText('Wish'), 'x');
  expect(screen.getByLabelText<HTMLTextAreaElement>('Key').value).toBe('');
});

test('a secret is a password field, which nobody reads aloud, until it has several lines', async () => {
  // What a browser does with it, which this one lacks.
  document.execCommand = vi.fn(() => true);
  // Looked up anew at each use, because going from one line to several replaces the `input` by a
  // `textarea`, and the old element would say nothing about the new one.
  const box = () => screen.getByLabelText<HTMLInputElement>('Key');
  // `onChange` stores nothing, so the value changes by a rerender and not by typing.
  const field = (value: string) => <ValueInput masked aria-label="Key" value={value} onChange={vi.fn()} />;
  const { rerender } = render(field('one'));
  expect(box().type).toBe('password');
  await userEvent.click(box());
  await userEvent.keyboard('{Shift>}{Enter}{/Shift}');
  // The focus has to have moved to the new element, or the next key would be lost.
  expect([box().type, document.activeElement]).toEqual(['textarea', box()]);
  expect(document.execCommand).toHaveBeenCalledExactlyOnceWith('insertText', false, '\n');
  // Plays what the browser would have done with the line break, since the mock above wrote
  // nothing. With two lines in it, the box stays a `textarea` after it is left.
  rerender(field('one\ntwo'));
  await userEvent.tab();
  expect(box().type).toBe('textarea');
});

test('news is told once, and isn’t there for whoever reads through the page later', () => {
  // Has to come before `speak`, so that the timer that empties the region is one the test can
  // move. Real timers return at the end, as `userEvent` in later tests waits on them.
  vi.useFakeTimers();
  render(<SpeakRegion />);
  act(() => speak('An agent asks you.'));
  expect(screen.getByRole('status').textContent).toBe('An agent asks you.');
  // A minute is an upper bound: the region may be emptied sooner, but must be empty by then.
  act(() => vi.advanceTimersByTime(60_000));
  expect(screen.getByRole('status').textContent).toBe('');
  vi.useRealTimers();
});

test('an action that is under way can’t be pressed again', async () => {
  const onClick = vi.fn();
  // An explicit `disabled={false}` must not win over `loading`, as callers pass their own
  // condition along with it.
  render(
    <Button loading disabled={false} onClick={onClick}>
      Save
    </Button>,
  );
  // `busy` looks at `aria-busy`, so this also checks that a screen reader is told of the work
  // under way.
  await userEvent.click(screen.getByRole('button', { name: 'Save', busy: true }));
  expect(onClick).not.toHaveBeenCalled();
});

/**
 * With `asChild` the link takes the place of the part's own element. Shortcut and icon then have
 * to end up inside the link, or its text would be “There” alone.
 */
const link = <a href="/there">There</a>;
test.each<[string, ReactElement, string]>([
  [
    'menu item',
    <Menu open key="menu">
      <MenuContent>
        <MenuItem asChild shortcut="Ctrl+E">
          {link}
        </MenuItem>
      </MenuContent>
    </Menu>,
    'ThereCtrl+E',
  ],
  [
    'ticked menu item',
    <Menu open key="ticked">
      <MenuContent>
        <MenuCheckboxItem asChild checked>
          {link}
        </MenuCheckboxItem>
      </MenuContent>
    </Menu>,
    'There',
  ],
  [
    'button',
    <Button asChild icon="→ " key="button">
      {link}
    </Button>,
    '→ There',
  ],
])('a %s can be a link, with all that belongs to it', (_, shown, words) => {
  // The whole body is searched and not the container, as the content of a menu is drawn in a
  // portal. Both menus are `open` from the start, so no click is needed.
  const { baseElement } = render(shown);
  expect(baseElement.querySelector('a[href="/there"]')?.textContent).toBe(words);
});

test('icons come from an address, by name, or as a circle', async () => {
  // The slash at the beginning makes it an address, so an `img` is drawn. With no `alt` it is
  // named “icon”, and `size` serves as both width and height.
  const { container, rerender } = render(<IconRenderer icon="/brimlet.png" size={20} />);
  const image = screen.getByRole('img', { name: 'icon' });
  expect([image.getAttribute('width'), image.getAttribute('height')]).toEqual(['20', '20']);
  rerender(<IconRenderer icon="NoSuchIcon" fallback="NeitherThis" />);
  // Neither name exists, so the circle is what is left. The set is loaded when first needed, which
  // can take longer than the usual second of waiting.
  await vi.waitFor(() => expect(container.querySelector('.lucide-circle')).toBeTruthy(), 5000);
});

test('the icons of tasks, apps and roles are in the set, which renames some now and then', () => {
  const words = [
    ...Object.values(CATEGORY_META),
    ...INFRA_OPTIONS,
    ...Object.values(APP_TYPE_META),
    ...ROLES,
  ];
  // Compares the unknown names with an empty list, so a failure says which icons are missing and
  // not merely that some are.
  expect(words.map(({ icon }) => icon).filter((icon) => !(icon in icons))).toEqual([]);
});

test.each([
  // container, wanted, shown
  [1600, 576, 576],
  [1600, 5000, 1120],
  [700, 600, 350],
  [700, 10, 320],
  [0, Number.NaN, 320],
])('in %i px a pane of %d px is %i px wide', (container, wanted, shown) => {
  // 576 fits and stays. 5000 is cut to 1120 in a container of 1600, and 600 to 350 in one of 700.
  // 320 is the floor, which holds for a wish of 10 and even for no number in a container without
  // width.
  expect(clampPane(wanted, container)).toBe(shown);
  // With a container of 0 the pane is still 320 wide, so `largestPane` may not fall below that
  // floor either.
  expect(shown).toBeLessThanOrEqual(largestPane(container));
});

test('a stored width is a ratio, an older one in pixels, or nothing', () => {
  // 480 px of 700 would be about 0.69, but 0.5 is expected: a pane there gets at most 350 px, and
  // 350 / 700 = 0.5. Zero counts as nothing stored, like words and `null`.
  expect(['0.4', '480', '0', 'abc', null].map((text) => storedRatio(text, 700))).toEqual([
    0.4,
    0.5,
    null,
    null,
    null,
  ]);
});

/**
 * Hands the number back to the box as a page would, after noting it. A box that spoilt its own
 * text when its value returned would be caught by this.
 */
function Limit({ onChange }: { onChange: (value: number) => void }) {
  const [value, setValue] = useState(60);
  const change = (next: number) => {
    onChange(next);
    setValue(next);
  };
  return <NumberInput aria-label="Limit" min={1} max={100} value={value} onChange={change} />;
}

function Warmth({ onChange }: { onChange: (value: number | undefined) => void }) {
  // Starts as undefined, which stands both for an empty box and for text that can't be read as a
  // number.
  const [value, setValue] = useState<number>();
  const change = (next: number | undefined) => {
    onChange(next);
    setValue(next);
  };
  return <OptionalNumberInput aria-label="Warmth" max={2_000} value={value} onChange={change} />;
}

test('a fraction arrives as it was typed', async () => {
  const changed = vi.fn();
  render(<Warmth onChange={changed} />);
  const box = screen.getByLabelText<HTMLInputElement>('Warmth');
  // Typed letter by letter, so “1.” and “1.0” come by on the way. Both are the number 1, which is
  // handed back at once; a box that then showed “1” would lose the point and end up with another
  // number.
  await userEvent.type(box, '1.05');
  expect([box.value, changed.mock.lastCall]).toEqual(['1.05', [1.05]]);
  await userEvent.clear(box);
  expect(changed.mock.lastCall).toEqual([undefined]);
});

test.each([
  ['12,5', 12.5],
  ['103.851', 103.851],
  ['1,250.5', 1250.5],
  ['1 250', 1250],
  // A thousand to some and one to others: it has to be said.
  ['1,250', undefined],
  ['12 cups', undefined],
  // Its beginning would do.
  ['2500', undefined],
])('“%s” in a number box is %j', async (typed, number) => {
  const changed = vi.fn();
  const { container } = render(
    <form>
      <Warmth onChange={changed} />
    </form>,
  );
  const box = screen.getByLabelText<HTMLInputElement>('Warmth');
  await userEvent.type(box, typed);
  // The last call counts, since a beginning can be valid where the whole is not: “250” is below
  // the 2,000 allowed, and the fourth digit has to take that number back.
  expect(changed.mock.lastCall).toEqual([number]);
  await userEvent.tab();
  // Once the box is left, a number is shown in its plain form, “12,5” as 12.5 and “1 250” as 1250.
  // What can't be read stays as typed, so it can be corrected.
  expect(box.value).toBe(String(number ?? typed));
  // The form is there for this: `unreadableField` looks through it and has to return the very box,
  // or undefined when everything in it can be read.
  expect(unreadableField(container.querySelector('form')!)).toBe(number === undefined ? box : undefined);
});

test('a number box shows no words, and what stood there in vain goes once another number holds', async () => {
  const box = (value?: number) => (
    <OptionalNumberInput aria-label="Warmth" value={value} onChange={() => {}} />
  );
  // Words in double braces make `Number` return NaN, which has to show as an empty box and not as
  // “NaN”.
  const { rerender } = render(box(Number('{{ warmth }}')));
  const field = screen.getByLabelText<HTMLInputElement>('Warmth');
  expect(field.value).toBe('');
  await userEvent.type(field, 'warm');
  await userEvent.tab();
  expect(field.value).toBe('warm');
  // A number from outside replaces the words that were left standing, and lifts the complaint
  // about them as well.
  rerender(box(120));
  expect([field.value, field.validity.valid]).toEqual(['120', true]);
});

test('an emptied number box changes nothing, and takes the next number as it is typed', async () => {
  const changed = vi.fn();
  render(<Limit onChange={changed} />);
  const box = screen.getByLabelText<HTMLInputElement>('Limit');
  await userEvent.clear(box);
  // No call at all, unlike the optional box, which reports undefined when emptied: here the owner
  // goes on holding 60.
  expect([box.value, changed.mock.calls]).toEqual(['', []]);
  await userEvent.type(box, '80');
  expect([box.value, changed.mock.lastCall]).toEqual(['80', [80]]);
  await userEvent.tab();
  await userEvent.clear(box);
  // Passes through 1 and 15, both within 1 to 100, before 150 is too much. The box still has to
  // return to 80, from before the typing began, and the owner has to hold 80 as well.
  await userEvent.type(box, '150');
  await userEvent.tab();
  expect([box.value, changed.mock.lastCall]).toEqual(['80', [80]]);
  // The number before holds again, and the reason stands there until somebody writes another.
  expect([screen.getByRole('alert').textContent, box.validity.valid]).toEqual(['From 1 to 100', true]);
  await userEvent.type(box, '{Backspace}');
  expect([box.value, screen.queryByRole('alert')]).toEqual(['8', null]);
});

function Create({ work }: { work: Parameters<typeof useTry<[]>>[1] }) {
  // The reason for a failure takes the place of the button's word, so one look at the button tells
  // both the state and the message.
  const [busy, create, error] = useTry('New app', work);
  return (
    <Button loading={busy} onClick={() => create()}>
      {error ?? 'Create'}
    </Button>
  );
}

test('what is tried can be pressed again when it failed or ended, and not while it leads away', async () => {
  // The three ways a try can end, in the order of the three clicks below: it fails, it ends with
  // nothing more to do, or it leads to another page.
  const work = vi
    .fn()
    .mockRejectedValueOnce(new Error('No network.'))
    .mockResolvedValueOnce(null)
    .mockResolvedValueOnce(LEAVING);
  render(<Create work={work} />);
  const button = screen.getByRole<HTMLButtonElement>('button');
  await userEvent.click(button);
  expect([button.textContent, button.disabled]).toEqual(['No network.', false]);
  await userEvent.click(button);
  // The second try also has to remove the reason for the first failure.
  expect([button.textContent, button.disabled]).toEqual(['Create', false]);
  await userEvent.click(button);
  // `LEAVING` keeps the button busy although the promise is done, so nobody starts the work twice
  // while the next page loads.
  expect(button.disabled).toBe(true);
});

test('who leaves before it has failed hears why it did, and reads it when they are back', async () => {
  const told = vi.spyOn(toast, 'error');
  // Set anew by each run of `work`, so the test decides when the try that is under way fails.
  let fail = () => {};
  const work = () =>
    new Promise<null>((_, reject) => {
      fail = () => reject(new Error('No network.'));
    });
  // A hidden `Activity` undoes the effects but keeps the state, like a page that is left and can
  // be returned to. That is why the reason can still stand on the button later.
  const view = (mode: 'visible' | 'hidden') => (
    <Activity mode={mode}>
      <Create work={work} />
    </Activity>
  );
  const { rerender, unmount } = render(view('visible'));
  await userEvent.click(screen.getByRole('button'));
  rerender(view('hidden'));
  fail();
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith('New app', { description: 'No network.' }));
  rerender(view('visible'));
  await userEvent.click(await screen.findByRole('button', { name: 'No network.' }));
  // This time the component is gone for good while the second try runs, so the notice is the only
  // place left to tell why it failed.
  unmount();
  fail();
  await vi.waitFor(() => expect(told).toHaveBeenCalledTimes(2));
});

function Shown({ all }: { all: string[] }) {
  const [shown, choose] = useChosen(all, (one) => one);
  return <Button onClick={() => choose('new')}>{shown}</Button>;
}

test('what is shown of a list stays while others change the list', async () => {
  const { rerender } = render(<Shown all={['b']} />);
  const shownOf = (...all: string[]) => {
    rerender(<Shown all={all} />);
    return screen.getByRole('button').textContent;
  };
  // “a” now comes first, but what was shown stays: the first entry is not picked afresh at each
  // change.
  expect(shownOf('a', 'b')).toBe('b');
  // One that was just made is on its way into the list.
  await userEvent.click(screen.getByRole('button'));
  // “new” was chosen before the list had it, so “b” stays until it arrives and is then shown
  // without another click. Once it is gone again, the first of what is left takes its place.
  expect([shownOf('a', 'b'), shownOf('a', 'b', 'new'), shownOf('a')]).toEqual(['b', 'new', 'a']);
});

function Restore({ work }: { work: () => Promise<unknown> }) {
  const [busy, during] = useBusyWith();
  // `busy` is the name of the thing being worked on and not a yes or no, so in a list just the row
  // that was pressed shows it. The empty `catch` is there because a rejection that nobody handles
  // would fail the test run.
  return (
    <Button loading={busy === 'row'} onClick={() => during('row', work()).catch(() => {})}>
      Restore
    </Button>
  );
}

test('one of several things can be pressed again after it failed', async () => {
  let fail = () => {};
  const work = () =>
    new Promise((_, reject) => {
      fail = () => reject(new Error('No network.'));
    });
  render(<Restore work={work} />);
  const button = screen.getByRole<HTMLButtonElement>('button');
  await userEvent.click(button);
  expect(button.disabled).toBe(true);
  fail();
  await vi.waitFor(() => expect(button.disabled).toBe(false));
});

test('arrows choose a setting, and only lead along views, which are opened with Enter', async () => {
  const options = ['one', 'two'].map((value) => ({ value, label: value }));
  const [onChoice, onView] = [vi.fn(), vi.fn()];
  render(
    <>
      <SegmentedChoice label="Theme" value="one" onChange={onChoice} options={options} />
      <SegmentedTabs label="View" value="one" onChange={onView} options={options} />
    </>,
  );
  // Clicking what is already chosen just brings the focus there: the list of calls below holds
  // “two” alone.
  await userEvent.click(screen.getByRole('radio', { checked: true }));
  await userEvent.keyboard('{ArrowRight}');
  await vi.waitFor(() => expect(onChoice.mock.calls).toEqual([['two']]));
  await userEvent.click(screen.getByRole('tab', { selected: true }));
  await userEvent.keyboard('{ArrowRight}');
  // Waits because the focus may move a moment after the key. The view must still be unopened at
  // this point, as opening one can be costly or lead away; Enter does it.
  await vi.waitFor(() => expect(document.activeElement).toBe(screen.getByRole('tab', { name: 'two' })));
  expect(onView).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  expect(onView.mock.calls).toEqual([['two']]);
});

const VIEWS = ['one', 'two'].map((value) => ({ value, label: value }));

/** Each view draws the row for itself. */
function Views() {
  const [view, setView] = useState('one');
  // The key makes React build the row anew for each view, so the tab that was pressed is removed
  // together with its focus. The new row has to take the focus up again.
  return (
    <section key={view}>
      <SegmentedTabs label="View" value={view} onChange={setView} options={VIEWS} />
    </section>
  );
}

test('the keyboard stays on the view that was chosen', async () => {
  const { unmount } = render(<Views />);
  screen.getByRole('tab', { name: 'two' }).focus();
  await userEvent.keyboard('{Enter}');
  expect(document.activeElement).toBe(screen.getByRole('tab', { name: 'two', selected: true }));
  // Whoever comes back later has chosen nothing.
  unmount();
  render(<Views />);
  expect(document.activeElement).toBe(document.body);
});
