/*
 * Offers a menu for moving between a task's worktrees, with merged ones in a group of their own
 * below the active ones. The trigger component decides whether there is anything to switch to, and
 * the menu component loads the facts. There the places pass through useStableOrder and then
 * splitMergedItems, which yields the two groups. A pick is turned back from an item's id into the
 * full resource for onPick.
 */
import { Check, ChevronsUpDown, GitBranch, GitMerge } from 'lucide-react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { PickerItemText } from '#ui/components/menus/picker.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { summarizeForSwitcher } from '../pills/pill-counts.ts'
import { leftoverText, mergedItemLabel, splitMergedItems, type ActiveItem } from './merged-items.ts'
import { useStableOrder } from './stable-order.ts'
import { useWorktreeFacts } from './worktree-facts.ts'

interface WorktreeSwitcherProps {
  taskId: string
  /** All of the task. */
  worktrees: readonly WorktreeResource[]
  /** The resource that is shown. */
  displayedId: string
  /**
   * Gets the resource itself, not the reduced item that the menu draws. It is also called for the
   * entry already displayed.
   */
  onPick: (worktree: WorktreeResource) => void
}

/** Leads from a task's worktree to its others, and tells what each holds. */
export function WorktreeSwitcher(props: WorktreeSwitcherProps) {
  const t = useTranslation()
  // A single worktree has no others to lead to. The hook above must stay before this return,
  // because hooks have to run in the same order on each render.
  if (props.worktrees.length < 2) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton size="xs" label={t('taskPreview.otherWorktrees')}>
          <ChevronsUpDown aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <WorktreeSwitcherMenu {...props} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Reads how the worktrees stand, so it is drawn only while the menu is open. */
function WorktreeSwitcherMenu({ taskId, worktrees, displayedId, onPick }: WorktreeSwitcherProps) {
  const t = useTranslation()
  // Mounting this component is what starts the reads, so facts can arrive while the menu is
  // already open and the entries fill in then.
  const { places, factsOf, countsOf } = useWorktreeFacts(taskId, worktrees)
  // The comparator calls all entries equal, and as sorting is stable, the remembered order holds
  // among those with known facts. The others follow them: A, B, C with B still loading is drawn as
  // A, C, B, and becomes A, B, C once B is known. An entry found to be merged moves to the lower
  // group.
  const { activeItems, mergedItems } = splitMergedItems(useStableOrder(places), factsOf, () => 0)
  // Counted over all places, not within each group, so that both groups name their entries in the
  // same way.
  const hasSeveralRepos = new Set(places.map(({ repoName }) => repoName)).size > 1
  // Returns the handler for one entry. The assertion holds because the items' ids come from these
  // same worktrees.
  const pick = (id: string) => () => onPick(worktrees.find((worktree) => worktree.id === id)!)
  // Branches of different repositories can share a name, so the repository is added when there are
  // several: main · web beside main · api.
  const nameOf = ({ branch, repoName }: ActiveItem) => (hasSeveralRepos ? `${branch} · ${repoName}` : branch)
  return (
    <>
      {activeItems.map((item) => {
        // Undefined until the status has loaded; the entry then shows its name without a
        // description and can already be picked.
        const counts = countsOf(item)
        // For entries that aren't displayed, false becomes undefined, which leaves the
        // aria-current attribute out.
        return (
          <DropdownMenuItem key={item.id} aria-current={item.id === displayedId || undefined} onSelect={pick(item.id)}>
            <GitBranch aria-hidden className={iconClass()} />
            <PickerItemText name={nameOf(item)} description={counts && summarizeForSwitcher(t, counts)} />
            {item.id === displayedId && <Check aria-hidden className={iconClass()} />}
          </DropdownMenuItem>
        )
      })}
      {mergedItems.length > 0 && <DropdownMenuLabel>{t('sync.oneLine.mergedSomewhere')}</DropdownMenuLabel>}
      {mergedItems.map((item) => (
        <DropdownMenuItem
          key={item.id}
          aria-label={mergedItemLabel(t, item)}
          aria-current={item.id === displayedId || undefined}
          onSelect={pick(item.id)}
        >
          <GitMerge aria-hidden className={iconClass()} />
          <PickerItemText name={nameOf(item)} description={leftoverText(t, item)} />
          {item.id === displayedId && <Check aria-hidden className={iconClass()} />}
        </DropdownMenuItem>
      ))}
    </>
  )
}
