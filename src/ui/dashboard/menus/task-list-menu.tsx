import {
  Archive,
  ArchiveRestore,
  FolderKanban,
  MailOpen,
  PanelRight,
  PanelTop,
  Pencil,
  Plus,
  Star,
  Trash2,
} from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { taskStages } from '#common/records/task-stage.ts'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '#ui/components/menus/context-menu.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetTaskGroup, useTaskGroups } from '#ui/tasks/data/task-groups.ts'
import { TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import { contextMenuParts } from '#ui/tasks/menus/drawing/menu-kinds.ts'
import type { DashboardTaskRow } from '../model/task-rows.ts'
import { StageGlyph } from '../stages/stage-glyph.tsx'
import { StageSubmenu } from '../stages/stage-items.tsx'
import { useApplyStageToSelection } from '../stages/use-send-task-stage.ts'

type Rows = readonly DashboardTaskRow[]

export interface TaskListMenuActions {
  open: (row: DashboardTaskRow) => void
  preview: (row: DashboardTaskRow) => void
  rename: (row: DashboardTaskRow) => void
  star: (rows: Rows) => void
  toggleRead: (rows: Rows) => void
  archive: (rows: Rows) => void
  restore: (rows: Rows) => void
  remove: (rows: Rows) => void
  /** Entries that move a row among the others of its group; null where that can't be. */
  orderItems: (row: DashboardTaskRow) => ReactNode
}

/** What the menu opens with, when a key of a row asks for one of its parts. */
export type MenuLanding = 'progress' | 'group'

interface TaskListMenuProps {
  /** The rows that a press on this one is for: all that are picked, if it is among them. */
  targetsOf: (rowId: string) => Rows
  landing: MenuLanding | null
  actions: TaskListMenuActions
  onClose: () => void
  children: ReactNode
}

const { Item, Separator, Sub, SubContent, SubTrigger } = contextMenuParts

const rowIdOf = (target: EventTarget) =>
  target instanceof Element ? target.closest('[data-stage-card]')?.getAttribute('data-stage-card') : undefined

/** As a secondary click on the row does. */
export function openRowMenu(rowId: string): void {
  const row = document.querySelector(`[data-stage-card="${CSS.escape(rowId)}"]`)
  const { left = 0, bottom = 0 } = row?.getBoundingClientRect() ?? {}
  row?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: left, clientY: bottom }))
}

/** One menu for all rows of a list, by a secondary click, a long press or a key. */
export function TaskListMenu({ targetsOf, landing, actions, onClose, children }: TaskListMenuProps) {
  const [rows, setRows] = useState<Rows>([])
  const [taskIds, setTaskIds] = useState<string[]>()
  const find = (target: EventTarget) => targetsOf(rowIdOf(target) ?? '')
  const isField = (target: EventTarget) => target instanceof HTMLInputElement
  return (
    <>
      <ContextMenu onOpenChange={(open) => !open && onClose()}>
        <ContextMenuTrigger
          asChild
          disabled={({ target }) => isField(target) || find(target).length === 0}
          onContextMenu={({ target }) => setRows(find(target))}
          onPointerDown={({ target, pointerType }) => pointerType !== 'mouse' && setRows(find(target))}
        >
          <div style={{ display: 'contents' }}>{children}</div>
        </ContextMenuTrigger>
        <ContextMenuContent>
          <RowItems rows={rows} landing={landing} actions={actions} onNewGroup={setTaskIds} />
        </ContextMenuContent>
      </ContextMenu>
      {taskIds && <TaskGroupDialog target={{ taskIds }} onClose={() => setTaskIds(undefined)} />}
    </>
  )
}

interface RowItemsProps extends Pick<TaskListMenuProps, 'landing' | 'actions'> {
  rows: Rows
  onNewGroup: (taskIds: string[]) => void
}

function RowItems({ rows, landing, actions, onNewGroup }: RowItemsProps) {
  const t = useTranslation()
  const [row] = rows
  if (!row) return null
  const isOne = rows.length === 1
  const isArchived = rows.every(({ task }) => task.status === 'archived')
  return (
    <>
      {isOne && (
        <>
          <Item handsOffFocus shortcut="task-row-open" onSelect={() => actions.open(row)}>
            <PanelTop aria-hidden />
            {t('dashboard.preview.openTaskPage')}
          </Item>
          <Item onSelect={() => actions.preview(row)}>
            <PanelRight aria-hidden />
            {t('dashboard.rowMenu.beside')}
          </Item>
          <Item handsOffFocus shortcut="task-row-rename" onSelect={() => actions.rename(row)}>
            <Pencil aria-hidden />
            {t('taskDetail.header.rename')}
          </Item>
          <Separator />
        </>
      )}
      {!isArchived && (
        <>
          <Item shortcut="task-row-star" onSelect={() => actions.star(rows)}>
            <Star aria-hidden />
            {t(rows.every(({ task }) => task.starred) ? 'taskDetail.header.unstar' : 'taskDetail.header.star')}
          </Item>
          <Item shortcut="task-row-read" onSelect={() => actions.toggleRead(rows)}>
            <MailOpen aria-hidden />
            {t('dashboard.rowMenu.toggleRead')}
          </Item>
          {isOne ? (
            <StageSubmenu
              task={row.task}
              parts={contextMenuParts}
              shortcut="task-row-progress"
              isLanding={landing === 'progress'}
            />
          ) : (
            <SelectionStages rows={rows} isLanding={landing === 'progress'} />
          )}
          <GroupSubmenu rows={rows} isLanding={landing === 'group'} onNewGroup={onNewGroup} />
          {isOne && actions.orderItems(row)}
          <Separator />
          <Item handsOffFocus shortcut="task-row-archive" onSelect={() => actions.archive(rows)}>
            <Archive aria-hidden />
            {t('taskDetail.header.archive')}
          </Item>
        </>
      )}
      {isArchived && (
        <Item onSelect={() => actions.restore(rows)}>
          <ArchiveRestore aria-hidden />
          {t('home.restore')}
        </Item>
      )}
      <Item variant="destructive" handsOffFocus shortcut="task-row-delete" onSelect={() => actions.remove(rows)}>
        <Trash2 aria-hidden />
        {t('taskDetail.header.delete')}
      </Item>
    </>
  )
}

function SelectionStages({ rows, isLanding }: { rows: Rows; isLanding: boolean }) {
  const t = useTranslation()
  const apply = useApplyStageToSelection()
  const states = rows.map(({ task, stageUnderlying, stageSource, stageEvidence }) => ({
    task,
    effective: stageUnderlying,
    source: stageSource,
    evidence: stageEvidence,
  }))
  return (
    <Sub defaultOpen={isLanding}>
      <SubTrigger shortcut="task-row-progress">{t('dashboard.stage.menu.label')}</SubTrigger>
      <SubContent>
        {taskStages.map((stage) => (
          <Item key={stage} onSelect={() => apply(states, stage)}>
            <StageGlyph stage={stage} />
            {t(`approvals.stage.${stage}`)}
          </Item>
        ))}
        <Separator />
        <Item onSelect={() => apply(states, null)}>{t('dashboard.stage.menu.reopen')}</Item>
      </SubContent>
    </Sub>
  )
}

interface GroupSubmenuProps extends Pick<RowItemsProps, 'rows' | 'onNewGroup'> {
  isLanding: boolean
}

function GroupSubmenu({ rows, isLanding, onNewGroup }: GroupSubmenuProps) {
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  const { mutate: setGroup } = useSetTaskGroup()
  const taskIds = rows.map(({ id }) => id)
  const isIn = (groupId: string) => rows.every(({ task }) => task.groupId === groupId)
  return (
    <Sub defaultOpen={isLanding}>
      <SubTrigger shortcut="task-row-group">
        <FolderKanban aria-hidden />
        {t('taskDetail.header.group')}
      </SubTrigger>
      <SubContent>
        {groups
          .filter(({ archived, id }) => !archived && !isIn(id))
          .map(({ id, name }) => (
            <Item key={id} onSelect={() => setGroup({ taskIds, groupId: id })}>
              {name}
            </Item>
          ))}
        {rows.some(({ task }) => task.groupId) && (
          <Item onSelect={() => setGroup({ taskIds, groupId: null })}>{t('taskDetail.header.noGroup')}</Item>
        )}
        <Item handsOffFocus onSelect={() => onNewGroup(taskIds)}>
          <Plus aria-hidden />
          {t('taskDetail.header.newGroup')}
        </Item>
      </SubContent>
    </Sub>
  )
}
