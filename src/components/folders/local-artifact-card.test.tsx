// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { LocalArtifact } from '@/src/components/files/local-artifacts';
import { useCollabStore } from './collab-store';
import { LocalArtifactGrid } from './local-artifact-card';

/**
 * `vi.mock` is moved above the imports, so what its factory refers to has to be hoisted too.
 */
const push = vi.hoisted(() => vi.fn());
// The path must not begin with `/collab`, because the menu leaves out "Open in Collab" there.
vi.mock('next/navigation', () => ({ usePathname: () => '/dashboard', useRouter: () => ({ push }) }));
afterEach(cleanup);

const show = (type: string, metadata: Record<string, unknown>) => {
  const artifact = { id: 'a', name: 'bill', type, url: '', file_hosted_type: 'local', metadata };
  // Without `onArtifactClick` the row's text is no button, which leaves the menu and the button at
  // the end as the ways to open it.
  render(<LocalArtifactGrid artifacts={[{ artifact: artifact as unknown as LocalArtifact }]} />);
};
const menu = () => userEvent.click(screen.getByRole('button', { name: 'More about bill' }));

test('What a task left here leads to the workspace of its folder', async () => {
  // There is no disk behind this page.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // In turn: the folder is the file's parent, the working directory wins over the parent, a
  // directory is its own folder and opens no file, and a file at the root belongs to `/`.
  const cases: [
    type: string,
    metadata: Record<string, unknown>,
    folder: string,
    name: string,
    file?: string,
  ][] = [
    ['pdf', { location: '/work/out/bill.pdf' }, '/work/out', 'out', 'bill.pdf'],
    ['pdf', { location: '/work/out/bill.pdf', working_directory: '/work' }, '/work', 'work', 'out/bill.pdf'],
    ['directory', { location: '/work/site' }, '/work/site', 'site'],
    ['pdf', { location: '/bill.pdf' }, '/', '/', 'bill.pdf'],
  ];
  for (const [type, metadata, rootPath, rootName, file] of cases) {
    show(type, metadata);
    await menu();
    await userEvent.click(screen.getByRole('menuitem', { name: 'Open in Collab' }));
    expect(useCollabStore.getState()).toMatchObject({ rootPath, rootName });
    expect(push).toHaveBeenLastCalledWith('/collab');
    // Files are held by their path from the folder, so the same PDF is `bill.pdf` under
    // `/work/out` but `out/bill.pdf` under `/work`.
    expect(useCollabStore.getState().openFiles.map(({ relativePath }) => relativePath)).toEqual(
      file ? [file] : [],
    );
    // Each round shows another row named `bill`. Were the last one still there, the search for its
    // menu button would find two and fail.
    cleanup();
  }
});

test('A page whose server has ended can’t be opened, and lies in no folder', async () => {
  // The port and the location disagree on purpose: what is shown comes from the port.
  show('url', { port: 3000, location: 'http://other', is_running: false });
  expect(screen.getByText('localhost:3000')).toBeTruthy();
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Open' }).disabled).toBe(true);
  await menu();
  const offered = screen.getAllByRole('menuitem').map(({ textContent }) => textContent);
  // Neither "Show in Folder" nor "Open in Collab" is offered, since a served page is no file.
  expect(offered).toEqual(['Open', 'Copy Path']);
});
