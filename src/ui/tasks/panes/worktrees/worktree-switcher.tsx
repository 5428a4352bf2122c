import { Check, GitBranch, GitMerge } from 'lucide-react'
import {
  DropdownMenuCheckboxItem,
  DropdownMenuItem,
  DropdownMenuSeparator,
} from '#ui/components/menus/dropdown-menu.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

export interface SwitcherItem {
  id: string
  name: string
  /** Its branch has landed. */
  merged: boolean
  needsAttention: boolean
}

interface SwitcherSource {
  items: readonly SwitcherItem[]
  /** The ids of those in which files have changed lately. */
  recentlyActive: ReadonlySet<string>
  /** It shows the worktree in which the work goes on. */
  follow: boolean
}

/** `merged-line` stands for all worktrees whose branches have landed. */
export type SwitcherKind = 'worktree' | 'merged-line'

export interface WorktreeSwitcherModel {
  /** Of the shown worktree among those of its kind; -1 when it is none of them. */
  position: number
  count: number
  merged: number
  otherCount: number
  activeItems: readonly SwitcherItem[]
  mergedItems: readonly SwitcherItem[]
  displayedId: string | null
  follow: boolean
  /** How many others need the person; null for the merged line. */
  attention: number | null
  otherActive: number
}

export function worktreeSwitcherModel(
  { items, recentlyActive, follow }: SwitcherSource,
  kind: SwitcherKind,
  displayedId: string | null,
): WorktreeSwitcherModel {
  const activeItems = items.filter(({ merged }) => !merged)
  const mergedItems = items.filter(({ merged }) => merged)
  const isMergedLine = kind === 'merged-line'
  const own = isMergedLine ? mergedItems : activeItems
  const others = items.filter(({ id }) => id !== displayedId)
  return {
    position: own.findIndex(({ id }) => id === displayedId),
    count: own.length,
    merged: mergedItems.length,
    otherCount: others.length,
    activeItems,
    mergedItems,
    displayedId,
    follow,
    attention: isMergedLine ? null : others.filter(({ merged, needsAttention }) => !merged && needsAttention).length,
    otherActive: isMergedLine ? 0 : others.filter(({ id }) => recentlyActive.has(id)).length,
  }
}

interface WorktreeSwitcherMenuProps {
  switcher: WorktreeSwitcherModel
  onFollowChange: (follow: boolean) => void
  onPick: (id: string) => void
}

/** Leads from a worktree to the task's others; it stands in a menu. */
export function WorktreeSwitcherMenu({ switcher, onFollowChange, onPick }: WorktreeSwitcherMenuProps) {
  const t = useTranslation()
  const { activeItems, displayedId, follow, mergedItems } = switcher
  return (
    <>
      <DropdownMenuCheckboxItem
        checked={follow}
        onCheckedChange={onFollowChange}
        onSelect={(event) => event.preventDefault()}
      >
        {t('dashboard.preview.worktree.switcherFollow')}
      </DropdownMenuCheckboxItem>
      <DropdownMenuSeparator />
      {[...activeItems, ...mergedItems].map(({ id, merged, name }) => {
        const Icon = merged ? GitMerge : GitBranch
        return (
          <DropdownMenuItem key={id} aria-current={id === displayedId || undefined} onSelect={() => onPick(id)}>
            <Icon aria-hidden className={iconClass()} />
            {name}
            {id === displayedId && <Check aria-hidden className={iconClass()} />}
          </DropdownMenuItem>
        )
      })}
    </>
  )
}
