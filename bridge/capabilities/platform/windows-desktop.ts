import type { ScreenPoint } from './desktop-types';
import { powershell } from './powershell';
import {
  findUIAElementByRef,
  flattenUIATree,
  isUiaTree,
  type UiaElement,
  type UiaTreeNode,
} from './uia-tree.pure';

/** The window that has the focus and what is in it, five levels deep: more would take too long. */
const UIA_TREE_SCRIPT = `Add-Type -AssemblyName UIAutomationClient, UIAutomationTypes
$walker = [Windows.Automation.TreeWalker]::ControlViewWalker
$desktop = [Windows.Automation.AutomationElement]::RootElement
$top = [Windows.Automation.AutomationElement]::FocusedElement
while (($parent = $walker.GetParent($top)) -and $parent -ne $desktop) { $top = $parent }
$script:number = 0
function Describe($element, $depth) {
  $is = $element.Current
  $box = $is.BoundingRectangle
  $node = [ordered]@{
    ref = "w$($script:number)"; name = $is.Name; automationId = $is.AutomationId
    controlType = $is.ControlType.ProgrammaticName
    bounds = if ($box.IsEmpty) { @{ x = 0; y = 0; width = 0; height = 0 } } else {
      @{ x = [int]$box.X; y = [int]$box.Y; width = [int]$box.Width; height = [int]$box.Height }
    }
  }
  $script:number++
  if ($depth -lt 4) {
    $all = [Windows.Automation.Condition]::TrueCondition
    $inside = @($element.FindAll([Windows.Automation.TreeScope]::Children, $all) | ForEach-Object { Describe $_ ($depth + 1) })
    if ($inside.Count -gt 0) { $node.children = $inside }
  }
  $node
}
Describe $top 0 | ConvertTo-Json -Depth 20 -Compress`;

/** The elements that agents were last told of. */
let seen: UiaElement[] = [];

/** The elements of the window in front, for an agent that looks at the screen. */
export async function seeWindowsElements(): Promise<UiaElement[]> {
  seen = flattenUIATree(await getWindowsUIATree());
  return seen;
}

/** Where an element is now that an agent was told of. */
export const findSeenElement = async (ref: string): Promise<ScreenPoint | undefined> =>
  findUIAElementByRef(await getWindowsUIATree(), ref, seen);

/** Nothing where it can't be told. */
async function getWindowsUIATree(): Promise<UiaTreeNode | undefined> {
  if (process.platform !== 'win32') return undefined;
  try {
    const tree: unknown = JSON.parse(await powershell(UIA_TREE_SCRIPT, { timeout: 15_000 }));
    return isUiaTree(tree) ? tree : undefined;
  } catch {
    return undefined;
  }
}
