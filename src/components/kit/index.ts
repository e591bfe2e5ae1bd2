/**
 * What every page is drawn with. Colours have names, never values: `bg-background`, `bg-surface`, `bg-raised`
 * for grounds; `text-foreground`, `text-muted-foreground`, `text-faint`, `text-link` for words; `text-success`,
 * `text-warning`, `text-danger` where something is meant. `text-sm` is the size of the interface, `text-base` of
 * what is read at length. `/kit` of a development run shows everything, in light and dark.
 */
export * from './actions';
export * from './button';
export * from './card';
export { cn } from './cn';
export { ConfirmDialog } from './confirm-dialog';
export { CopyButton } from './copy-button';
export * from './dialog';
export { ErrorNote } from './error-note';
export {
  Field,
  FieldName,
  Form,
  Input,
  NumberInput,
  OptionalNumberInput,
  sendForm,
  Textarea,
  unreadableField,
  ValueBox,
  ValueInput,
} from './field';
export * from './fields';
export { FoldArrow, FoldMark, FoldSummary } from './fold-mark';
export * from './folder-status-icons';
export { IconRenderer } from './icon-renderer';
export { Modal } from './modal';
export { OverlayDrawer } from './overlay-drawer';
export { PageHeading, PageSkeleton } from './page-heading';
export * from './popover';
export { scrollSideways } from './scroll-sideways';
export { SearchField } from './search-field';
export { PaneEdge, SidePane } from './side-pane';
export { SkipLink } from './skip-link';
export { Spinner } from './spinner';
export { followDrag, splitterProps } from './splitter';
export * from './status';
export * from './surface';
export * from './tabs';
export { getTaskCategoryDetails, getTaskStatusColor } from './task-colours';
export { FADES_OUT, labelChipStyle, labelColor, POPOVER_LIST_FIT } from './theme';
export { LEAVING, useBusy, useBusyWith } from './use-busy';
export { useChosen } from './use-chosen';
export { useFailure } from './use-failure';
export { useFirstRows } from './use-first-rows';
export { useIsHere } from './use-is-here';
export { useResizablePane } from './use-resizable-pane';
export { useScrolledTo } from './use-scrolled-to';
export { useTry } from './use-try';
