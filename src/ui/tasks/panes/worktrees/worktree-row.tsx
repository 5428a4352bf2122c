import { ChevronsUpDown, Ellipsis, FileDiff } from 'lucide-react'
import { useRef, type ReactNode, type RefObject } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#ui/components/menus/dropdown-menu.tsx'
import { HideFromStage } from '#ui/components/fit/fit-stage.tsx'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { WorktreePills } from '#ui/changes/worktrees/pills/worktree-pills.tsx'
import { changesViews } from '#ui/changes/changes-views.ts'
import { SectionedContextMenu, SectionedDropdownMenu } from '#ui/tasks/menus/drawing/sectioned-menus.tsx'
import type { MenuSection } from '#ui/tasks/menus/menu-section.ts'
import { ResourceIcon } from '#ui/tasks/menus/rows/resource-icons.tsx'
import { useLiveWorktree } from '#ui/tasks/resources/worktrees/live-worktree.ts'
import { usePreviewHost } from '../preview-host.tsx'
import { WorktreeSwitcherMenu, type WorktreeSwitcherModel } from './worktree-switcher.tsx'
import styles from './worktrees.module.css'

export interface WorktreeRowProps {
  worktree: WorktreeResource
  menu: readonly MenuSection[]
  /** Files there have changed a moment ago. */
  fileActivity: boolean
  /** Unfolds the list. Only the first row has it. */
  toggle: ReactNode
  switcher?: {
    model: WorktreeSwitcherModel
    onFollowChange: (follow: boolean) => void
    onPick: (id: string) => void
  }
}

/** From this stage on, the row has no room for the repository's name. */
const repoShedAt = 1

/** One worktree of a task: what it is, how it stands, and what can be done with it. */
export function WorktreeRow(props: WorktreeRowProps) {
  const { worktree, menu, toggle } = props
  const row = useRef<HTMLDivElement>(null)
  return (
    <SectionedContextMenu sections={menu}>
      {() => (
        <div ref={row} data-pill-id={worktree.worktreeId} tabIndex={-1} className={styles.row}>
          {toggle}
          <WorktreeIdentity {...props} />
          <WorktreeRowControls {...props} row={row} />
        </div>
      )}
    </SectionedContextMenu>
  )
}

function WorktreeIdentity({ worktree, fileActivity }: WorktreeRowProps) {
  const { title, reviewPath } = useLiveWorktree(worktree)
  const { id: repoId, name: repoName } = worktree.repo
  return (
    <span data-roving-item data-roving-key="identity" tabIndex={-1} className={styles.identity}>
      <ResourceIcon resource={worktree} size={14} />
      <TruncationTooltip content={worktree.path ?? title}>
        <span className={styles.name}>{title}</span>
      </TruncationTooltip>
      {fileActivity && <StatusDot aria-hidden size="sm" pulse tone="working" />}
      <HideFromStage at={repoShedAt}>
        <span className={styles.repo}>{repoName}</span>
      </HideFromStage>
      {reviewPath !== null && (
        <WorktreePills
          place="row"
          taskId={worktree.taskId}
          worktree={{ worktreeId: worktree.worktreeId, repoId, path: reviewPath }}
        />
      )}
    </span>
  )
}

function WorktreeRowControls({
  worktree,
  menu,
  switcher,
  row,
}: WorktreeRowProps & { row: RefObject<HTMLElement | null> }) {
  const t = useTranslation()
  const host = usePreviewHost()
  return (
    <span className={styles.controls}>
      {switcher && switcher.model.otherCount > 0 && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton size="xs" data-roving-key="switcher" label={t('taskPreview.otherWorktrees')}>
              <ChevronsUpDown aria-hidden className={iconClass('sm')} />
            </IconButton>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <WorktreeSwitcherMenu
              switcher={switcher.model}
              onFollowChange={switcher.onFollowChange}
              onPick={switcher.onPick}
            />
          </DropdownMenuContent>
        </DropdownMenu>
      )}
      {changesViews.ChangesPanel && worktree.path !== null && (
        <IconButton
          size="xs"
          data-roving-key="changes"
          aria-expanded={host.changesOpen(worktree)}
          label={t('files.openInChanges')}
          onClick={() => host.openChanges(worktree)}
        >
          <FileDiff aria-hidden />
        </IconButton>
      )}
      {menu.some(({ items }) => items.length > 0) && (
        <SectionedDropdownMenu
          align="end"
          sections={menu}
          onCloseAutoFocus={(event) => {
            // A row that was drawn anew has another button.
            const opener = row.current?.querySelector<HTMLElement>('[data-roving-key="menu"]')
            if (!opener?.isConnected) return
            event.preventDefault()
            opener.focus()
          }}
          trigger={
            <IconButton size="xs" data-roving-key="menu" label={t('dashboard.preview.actions')}>
              <Ellipsis aria-hidden />
            </IconButton>
          }
        />
      )}
    </span>
  )
}
