/*
 * Draws one worktree as a row with a button for its changes, pills, and a menu that opens from the
 * ellipsis or by right click. What opens in the pane goes through the host from `usePreviewHost`;
 * actions on the worktree itself come from `useWorktreeActions` and `useResourceMenu`, whose
 * dialogs are drawn here too. `useRovingGrid` moves the focus within the row, while
 * `focusNeighbour` carries it to the row above or below.
 */
import { Ellipsis } from 'lucide-react'
import { useRef } from 'react'
import type { LinkResource, WorktreeResource } from '#common/tasks/task-resources.ts'
import { WorktreePills } from '#ui/changes/worktrees/pills/worktree-pills.tsx'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { collectRovingItems, findRestoreTarget, type RovingPosition } from '#ui/components/roving/roving-items.ts'
import type { RovingGroup } from '#ui/components/roving/roving-group.ts'
import { useRovingGrid } from '#ui/components/roving/use-roving-grid.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SectionedContextMenu, SectionedDropdownMenu } from '#ui/work/menus/drawing/sectioned-menus.tsx'
import { ResourceIcon } from '#ui/work/rows/resource-icons.tsx'
import { worktreeMenuSections } from '#ui/work/menus/sections/worktree-sections.ts'
import { useResourceMenu } from '#ui/tasks/resources/actions/use-resource-menu.tsx'
import { useLiveWorktree } from '#ui/tasks/resources/worktrees/live-worktree.ts'
import { useWorktreeActions } from '#ui/tasks/resources/worktrees/use-worktree-actions.tsx'
import { usePreviewHost } from '../preview-host.tsx'
import styles from './worktrees.module.css'

/**
 * Stands outside the component so that each draw passes the same array.
 */
const zones = ['row'] as const

/** Up and down lead to the same control of the next row. */
function focusNeighbour(row: HTMLElement | null, direction: 1 | -1, from: RovingPosition | null): void {
  // The rows are read from the page at the moment of the key press, so their order is the one
  // shown. This relies on a common `ul` and on `data-roving-grid` being set on each row.
  const rows = [...(row?.closest('ul')?.querySelectorAll<HTMLElement>('[data-roving-grid]') ?? [])]
  // At either end the index falls outside the array, as with 0 - 1 in the first row, and the focus
  // stays where it is. There is no wrapping round.
  const next = rows[rows.findIndex((each) => each === row) + direction]
  // Without a position to match, the next row itself takes the focus.
  if (!next || !from) return next?.focus()
  const items = collectRovingItems(next, zones)
  // `from` describes the control that was left. The keys `identity` and `menu` are the same in
  // each row, so the menu of one row leads to the menu of the next even if the pills between them
  // differ in number.
  items[findRestoreTarget(items, from)]?.element.focus()
}

interface WorktreeRowProps {
  worktree: WorktreeResource
  /** The rows of the list, which are one tab stop. */
  group: RovingGroup
  /** The task has worktrees of several repositories. */
  namesRepo: boolean
  /** The pull request of the worktree's branch. */
  pullRequest: LinkResource | undefined
  /** An agent is at work there. */
  fileActivity: boolean
}

/** One worktree of a task: how it stands, and what can be done with it. */
export function WorktreeRow({ worktree, group, namesRepo, pullRequest, fileActivity }: WorktreeRowProps) {
  const t = useTranslation()
  const host = usePreviewHost()
  const row = useRef<HTMLDivElement>(null)
  const grid = useRovingGrid(row, {
    zones,
    group,
    onVertical: (direction, from) => focusNeighbour(row.current, direction, from),
  })
  // `reviewPath` can be null, and the row then goes without its pills, which need a path.
  const { title, reviewPath } = useLiveWorktree(worktree)
  const { taskId, worktreeId, repo } = worktree
  const { actions, rooted, dialog } = useWorktreeActions(taskId, worktree)
  const { sections: ownSections, removeDialog } = useResourceMenu(taskId, worktree)
  // The menu below has its own entry for detaching, so only the removal is picked out of the
  // resource's menu and run from there. It asks through `removeDialog`, which therefore has to be
  // drawn along with the row.
  const removal = ownSections.flatMap(({ items }) => items).find(({ id }) => id === 'remove-resource')
  // Built once for both menus, so that right click and ellipsis offer the same. A handler left
  // `undefined` means that the action isn't available: there is no pull request to open, or the
  // worktree has no path to update.
  const menu = worktreeMenuSections(
    t,
    worktree,
    {
      ...rooted,
      onOpenPullRequest: pullRequest && (() => host.openPullRequest(pullRequest)),
      worktreeActions: {
        ...actions,
        // Does nothing if the resource offers no removal, or offers it as something other than a
        // plain action.
        onDetach: () => removal?.type === 'action' && removal.onSelect(),
        onUpdate: worktree.path === null ? undefined : host.openUpdate,
      },
    },
    [],
  )
  // The dialogs stand beside the menus, not inside them, so that one stays open when the menu it
  // was called from closes.
  return (
    <>
      <SectionedContextMenu sections={menu}>
        {() => (
          <div ref={row} aria-label={title} className={styles.row} {...grid}>
            <TruncationTooltip content={worktree.path ?? title}>
              <button
                type="button"
                data-roving-item
                data-roving-key="identity"
                data-roving-default
                className={styles.identity}
                onClick={() => host.openChanges(worktree)}
              >
                <ResourceIcon resource={worktree} size={16} />
                <span className={styles.name}>{title}</span>
                {namesRepo && <span className={styles.repo}>{repo.name}</span>}
                {fileActivity && <StatusDot aria-hidden size="sm" pulse tone="working" />}
              </button>
            </TruncationTooltip>
            {reviewPath !== null && (
              <WorktreePills place="row" taskId={taskId} worktree={{ worktreeId, repoId: repo.id, path: reviewPath }} />
            )}
            <SectionedDropdownMenu
              align="end"
              sections={menu}
              trigger={
                <IconButton
                  data-roving-item
                  data-roving-key="menu"
                  size="xs"
                  label={t('taskPreview.worktreeActions', { name: title })}
                >
                  <Ellipsis aria-hidden />
                </IconButton>
              }
            />
          </div>
        )}
      </SectionedContextMenu>
      {dialog}
      {removeDialog}
    </>
  )
}
