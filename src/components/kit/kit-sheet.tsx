'use client';

import {
  Archive,
  Bell,
  Bot,
  ChevronDown,
  Folder,
  LayoutGrid,
  List,
  MoreHorizontal,
  Pencil,
  Plus,
  Search,
  Trash2,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { toast } from 'sonner';
import {
  Badge,
  Button,
  ButtonGroup,
  ButtonGroupText,
  Card,
  Checkbox,
  Chip,
  CopyButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  EmptyState,
  ErrorNote,
  Field,
  FOLDER_STATUSES,
  FolderStatusIcon,
  Hairline,
  IconButton,
  IconRenderer,
  InlineStatus,
  Input,
  Kbd,
  labelChipStyle,
  labelColor,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuTrigger,
  Modal,
  Mono,
  OverlayDrawer,
  PrimaryAction,
  QuietAction,
  SegmentedChoice,
  Select,
  Skeleton,
  Slider,
  Spinner,
  StatusPill,
  Surface,
  Switch,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  Textarea,
  Tooltip,
} from './index';

/**
 * Stands in for handlers where a sample needs one but has nothing to do: the card that opens
 * something and the error note with a retry. The samples beside them go without, so that both
 * forms can be compared. It is declared outside the component, so both themes and all redraws
 * share one function.
 */
const NOOP = () => {};

/** Drawn once per theme; the development page and the screenshots show both side by side. */
export function KitSheet() {
  // The two sheets hold their own state: opening the drawer or choosing another view on the light
  // side leaves the dark side as it is. As both are mounted at once, the words of the sheet stand
  // on the page twice, and whoever looks something up by its text has to say on which side. Both
  // columns are equally wide, so a sample wraps at the same place in either theme.
  return (
    <div className="grid min-h-full grid-cols-2">
      <Sheet theme="light" />
      <Sheet theme="dark" />
    </div>
  );
}

/**
 * Its children stand in a row that wraps, at their own width. That suits buttons, pills and icons;
 * what needs the width of the sheet, such as the fields, the surfaces, the error notes and the
 * tabs, is put straight into `Sheet` instead. The title is an `h2`, one step below the `h1` in the
 * header of the sheet, so the order of headings holds as long as groups are not nested.
 */
function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="space-y-2.5">
      <h2 className="font-medium text-faint text-xs">{title}</h2>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </section>
  );
}

/**
 * The theme goes no further than `data-theme` on the outermost element, and no sample is told of
 * it: they differ through the named colours they inherit. What is drawn elsewhere in the document,
 * as Radix does with the list of `Select` through its portal, has no such ancestor here. Samples
 * whose state nobody else needs, such as the switches, the slider and the tabs, get a default and
 * keep it themselves; the four states below are for those that are controlled from here.
 */
function Sheet({ theme }: { theme: 'light' | 'dark' }) {
  // Has to be the `value` of one of the options handed to `SegmentedChoice`, here `board` or
  // `list`, as it says which of them is chosen. The choice shows nothing else on the sheet: it is
  // there so that the control can be tried out and answers.
  const [view, setView] = useState('board');
  // Starts on the option with a hint, so the sample shows both sides of `Select`: the closed box
  // reads “Codex”, and “Signed in” appears beneath it in the open list. The state is a plain
  // string, which lets `setAgent` serve as `onChange` without a wrapper. With two options the list
  // is far below the 50 from which `Select` begins to save on drawing.
  const [agent, setAgent] = useState('codex');
  // `OverlayDrawer` stays mounted and is told through `open` whether to show, unlike the modal
  // below. Two ways lead back to false: the button inside the drawer, and `onClose`, by which the
  // drawer itself asks to be closed. It does not close unless this state follows.
  const [drawer, setDrawer] = useState(false);
  // The modal exists only while this is true: it gets no `open`, so mounting opens it and
  // unmounting closes it. `onClose` has to set this back to false, or it would stay on the screen.
  // The field inside is not controlled from here, so the sheet knows nothing of what is typed.
  const [modal, setModal] = useState(false);

  // Some samples follow their source: the folder icons run through `FOLDER_STATUSES`, so a new
  // status shows up without a change here, and the label chips get their colour from their own
  // words. “NoSuchIcon” is a name on purpose that the set lacks, to show the circle `IconRenderer`
  // falls back to. The notice needs the `Toaster` of sonner somewhere on the page, as the sheet
  // draws none. Sample words are fixed, so that two screenshots differ only where the look does.
  return (
    <div data-theme={theme} className="space-y-6 bg-background p-8">
      <header className="space-y-1">
        <h1 className="font-semibold text-2xl">Bakery website</h1>
        <p className="text-base text-muted-foreground">
          What people read at length stands in this size; the interface speaks one step below.
        </p>
      </header>
      <Group title="Actions">
        <PrimaryAction icon={<Plus className="size-4" />}>New task</PrimaryAction>
        <PrimaryAction loading>Starting</PrimaryAction>
        <QuietAction>Not now</QuietAction>
        <QuietAction disabled>Disabled</QuietAction>
        <IconButton size="md" label="Search">
          <Search />
        </IconButton>
      </Group>
      <Group title="Buttons">
        <Button>Save</Button>
        <Button variant="outline">Preview</Button>
        <Button variant="secondary">Duplicate</Button>
        <Button variant="ghost">Cancel</Button>
        <Button variant="destructive">Delete</Button>
        <Button variant="link">Read more</Button>
      </Group>
      <Group title="Sizes and groups">
        <Button size="sm" variant="outline">
          <Archive /> Archive
        </Button>
        <Button size="xs" variant="outline">
          <Pencil /> Rename
        </Button>
        <Button size="sm" loading>
          Saving…
        </Button>
        <IconButton size="tool" label="Edit">
          <Pencil />
        </IconButton>
        <IconButton size="sm" label="More">
          <MoreHorizontal />
        </IconButton>
        <ButtonGroup>
          <Button size="sm" variant="outline">
            Publish
          </Button>
          <IconButton size="sm" variant="outline" label="Choose where">
            <ChevronDown />
          </IconButton>
        </ButtonGroup>
        <ButtonGroup>
          <ButtonGroupText>https://</ButtonGroupText>
          <Input className="h-9 w-36" defaultValue="bakery.test" aria-label="Address" />
        </ButtonGroup>
      </Group>
      <Group title="Status">
        <InlineStatus status="working" label="Building the menu page" detail="2m 14s" />
        <InlineStatus status="waiting" label="Waiting on you" />
        <InlineStatus status="success" label="Done" detail="just now" />
        <InlineStatus status="failed" label="Failed" />
        <InlineStatus status="idle" label="Idle" />
      </Group>
      <Group title="Labels">
        <Badge>3</Badge>
        <Badge variant="secondary">Draft</Badge>
        <Badge variant="outline">v1.4</Badge>
        <StatusPill label="Live" tone="success" />
        <StatusPill label="Building" tone="warning" />
        <StatusPill label="Error" tone="danger" />
        <StatusPill label="Working" tone="accent" />
        <Chip icon={<Folder />}>src/menu</Chip>
        <Chip icon={<Bot />} tone="attention">
          2 questions
        </Chip>
        {['design', 'backend', 'urgent', 'docs'].map((label) => (
          <span
            key={label}
            className="rounded-sm border px-1.5 text-xs"
            style={labelChipStyle(labelColor(label))}
          >
            {label}
          </span>
        ))}
        <Kbd>⌘</Kbd>
        <Kbd>K</Kbd>
      </Group>
      <Group title="Choices">
        <SegmentedChoice
          label="View"
          value={view}
          onChange={setView}
          options={[
            { value: 'board', label: 'Board', icon: <LayoutGrid /> },
            { value: 'list', label: 'List', icon: <List /> },
          ]}
        />
        <Select
          className="w-40"
          aria-label="Agent"
          value={agent}
          onChange={setAgent}
          options={[
            { value: 'claude_code', label: 'Claude Code' },
            { value: 'codex', label: 'Codex', hint: 'Signed in' },
          ]}
        />
        <Switch defaultChecked aria-label="On" />
        <Switch aria-label="Off" />
        <Checkbox defaultChecked aria-label="Checked" />
        <Checkbox aria-label="Not checked" />
        <Slider className="w-32" defaultValue={[40]} aria-label="Volume" />
      </Group>
      <div className="grid grid-cols-2 gap-4">
        <Field label="Project name" hint="You can change it later.">
          {(control) => <Input {...control} placeholder="Bakery website" />}
        </Field>
        <Field label="Address" error="This address is taken. Choose another one.">
          {(control) => <Input {...control} defaultValue="bakery" />}
        </Field>
        <Textarea className="col-span-2" placeholder="What should your team do?" aria-label="Request" />
      </div>
      <Group title="What opens">
        <Button
          size="sm"
          variant="outline"
          onClick={() => toast.success('Published', { description: 'bakery.test is live.' })}
        >
          <Bell /> Notice
        </Button>
        <Button size="sm" variant="outline" onClick={() => setModal(true)}>
          Modal
        </Button>
        <Dialog>
          <DialogTrigger asChild>
            <Button size="sm" variant="outline">
              Dialog
            </Button>
          </DialogTrigger>
          <DialogContent>
            <DialogHeader>
              <DialogTitle>Let the agent use your browser?</DialogTitle>
              <DialogDescription>It will see the pages that are open.</DialogDescription>
            </DialogHeader>
            <DialogFooter>
              <Button variant="ghost">Not now</Button>
              <Button>Allow</Button>
            </DialogFooter>
          </DialogContent>
        </Dialog>
        <Button size="sm" variant="outline" onClick={() => setDrawer(true)}>
          Drawer
        </Button>
        <Menu>
          <MenuTrigger asChild>
            <Button size="sm" variant="outline">
              Menu <ChevronDown />
            </Button>
          </MenuTrigger>
          <MenuContent>
            <MenuLabel>Bakery website</MenuLabel>
            <MenuItem shortcut="⌘R">
              <Pencil /> Rename
            </MenuItem>
            <MenuSeparator />
            <MenuItem variant="destructive">
              <Trash2 /> Delete
            </MenuItem>
          </MenuContent>
        </Menu>
        <Tooltip label="Words for what a button doesn’t say">
          <Button size="sm" variant="ghost" icon={<Bot />}>
            Team
          </Button>
        </Tooltip>
        <CopyButton text="brimlet status" />
        <Spinner label="Loading" />
      </Group>
      <div className="grid grid-cols-2 gap-4">
        <Surface bordered className="p-4">
          <p className="font-medium">Raised surface</p>
          <Hairline className="my-3" />
          <Mono>npm run build</Mono>
        </Surface>
        <Surface elevation="floating" radius="xl" className="p-4">
          <p className="font-medium">Floating surface</p>
          <Skeleton className="mt-3 h-3 w-40" />
          <Skeleton className="mt-2 h-3 w-28" />
        </Surface>
        <Card onClick={NOOP} className="p-4">
          A card that opens something
        </Card>
        <Card accent="attention" className="p-4">
          A card that needs you
        </Card>
      </div>
      <ErrorNote reason="The preview didn’t start: port 3000 is taken." onRetry={NOOP} />
      <ErrorNote compact reason="This name is taken." />
      <Group title="Icons">
        {FOLDER_STATUSES.map((status) => (
          <FolderStatusIcon key={status} status={status} />
        ))}
        <IconRenderer icon="Rocket" size={20} />
        <IconRenderer icon="NoSuchIcon" size={20} />
      </Group>
      <Tabs defaultValue="one">
        <TabsList>
          <TabsTrigger value="one">Overview</TabsTrigger>
          <TabsTrigger value="two">Activity</TabsTrigger>
        </TabsList>
        <TabsContent value="one">
          <EmptyState icon={<Folder />} title="No apps yet" action={<Button size="sm">Create an app</Button>}>
            Say what you need and your team builds it here.
          </EmptyState>
        </TabsContent>
      </Tabs>
      <OverlayDrawer open={drawer} onClose={() => setDrawer(false)} label="Details">
        <div className="p-5">
          <Button onClick={() => setDrawer(false)}>Close</Button>
        </div>
      </OverlayDrawer>
      {modal ? (
        <Modal
          title="New project"
          description="A place for one piece of software and everything about it."
          onClose={() => setModal(false)}
          action={<Button size="sm">Create</Button>}
        >
          <Field label="Name">{(control) => <Input {...control} placeholder="Bakery website" />}</Field>
        </Modal>
      ) : null}
    </div>
  );
}
