/*
 * Draws the menu items for one or several task rows out of the components in `parts`, so the same
 * entries fit whichever kind of menu supplies them. The sessions of all rows are summed up first,
 * and that decides whether the entries for reading and stopping appear. Entries that need a single
 * task show only for one row; the others get the whole selection. A choice then goes to a callback
 * in `actions`, to the hooks that change stages and groups, or into `menuRequest`, which asks for
 * a form.
 */
import {
  Archive,
  ArchiveRestore,
  CircleStop,
  FolderKanban,
  ListTree,
  Locate,
  Mail,
  MailOpen,
  PanelRight,
  PanelTop,
  Pencil,
  Plus,
  Share2,
  Star,
  Trash2,
} from 'lucide-react'
import type { ReactNode } from 'react'
import { taskStages } from '#common/records/task-stage.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useCanShareTasks } from '#ui/foundation/host/host-capabilities.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskGroups } from '#ui/work/tasks/task-groups.ts'
import type { MenuParts } from '#ui/components/menus/menu-kinds.ts'
import { useDashboardRows } from '#ui/tasks/rows/dashboard-rows.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import { StageGlyph } from '#ui/tasks/stages/stage-glyph.tsx'
import { StageSubmenu } from '#ui/tasks/stages/stage-items.tsx'
import { useApplyStageToSelection } from '#ui/tasks/stages/use-send-task-stage.ts'
import { useSetTaskGroup } from './groups/group-changes.ts'
import { CurrentStageMarker, GroupSwatch, MenuRowLabel } from '#ui/components/menus/menu-labels.tsx'
import { menuRequest, taskCard } from '#ui/work/menus/menu-requests.ts'
import { summarizeTaskSessions } from './session-summary.ts'

type Rows = readonly DashboardTaskRow[]

/**
 * What the entries call. A callback that is null takes its entry out of the menu, so whoever shows
 * the menu shapes it by what it passes. `open` also decides whether the child tasks are listed,
 * since choosing one of those calls it too.
 */
export interface TaskRowActions {
  /** Null where the task is what is shown. */
  open: ((row: DashboardTaskRow) => void) | null
  /** Null where there is no list beside which it could stand. */
  preview: ((row: DashboardTaskRow) => void) | null
  /** Leads to the row in the list; null where the person is there. */
  locate: ((row: DashboardTaskRow) => void) | null
  /** Null where nothing can be renamed. */
  rename: ((row: DashboardTaskRow) => void) | null
  star: (rows: Rows) => void
  toggleRead: (rows: Rows) => void
  /**
   * The menu doesn't wait for this promise, so failures have to be dealt with inside the callback.
   */
  stopAgents: (rows: Rows) => Promise<void>
  archive: (rows: Rows) => void
  restore: (rows: Rows) => void
  remove: (rows: Rows) => void
  /** Entries that move a row among the others of its group; null where that can't be. */
  orderItems: (row: DashboardTaskRow) => ReactNode
}

/** What the menu opens with, when a key of a row asks for one of its parts. */
export type MenuLanding = 'progress' | 'group'

interface TaskRowItemsProps {
  rows: Rows
  parts: MenuParts
  /** The menu was asked for to get there. */
  landing: MenuLanding | null
  actions: TaskRowActions
  /** The menu belongs to rows of a list, on which its keys work as well. */
  rowKeys: boolean
}

/** What can be done with one or several tasks, as the items of a menu. */
export function TaskRowItems({ rows, parts, landing, actions, rowKeys }: TaskRowItemsProps) {
  const t = useTranslation()
  const canShare = useCanShareTasks()
  const { open, preview, locate, rename } = actions
  // Names the shortcut of an entry: 'star' becomes 'task-row-star' in a list. Elsewhere it is
  // undefined, so that no entry announces a key that wouldn't work there.
  const keyOf = (name: string) => (rowKeys ? `task-row-${name}` : undefined)
  const { Item, Separator } = parts
  // The first row serves the entries for a single task. An empty selection is normal, as the
  // list's menu starts out with no rows, and it draws nothing. Hooks have to stay above this
  // return, or their number would change between renders.
  const [row] = rows
  if (!row) return null
  // Takes the ids of the rows and, in one flat list, the sessions of all of them, so the results
  // below speak for the selection as a whole.
  const { unreadIds, unreadTargetIds, stoppableIds } = summarizeTaskSessions(
    rows.map(({ id }) => id),
    rows.flatMap(({ sessions }) => sessions),
  )
  const isOne = rows.length === 1
  // One task that isn't archived is enough to make this false. With two archived rows and one
  // active one, the menu offers to archive all three, and restoring is left out.
  const isArchived = rows.every(({ task }) => task.status === 'archived')
  // Entries with two meanings are settled over all rows. The star is taken away only if every row
  // has one; if two of three are starred, the entry reads as starring. Marking as read wins as
  // soon as there is one unread id, and marking as unread is offered only when there is none. The
  // number beside stopping counts `stoppableIds`, not rows.
  return (
    <>
      {isOne && (
        <>
          {open && (
            <Item handsOffFocus shortcut={keyOf('open')} onSelect={() => open(row)}>
              <PanelTop aria-hidden />
              {t('dashboard.preview.openTaskPage')}
            </Item>
          )}
          {preview && (
            <Item onSelect={() => preview(row)}>
              <PanelRight aria-hidden />
              {t('dashboard.rowMenu.beside')}
            </Item>
          )}
          {locate && (
            <Item handsOffFocus onSelect={() => locate(row)}>
              <Locate aria-hidden />
              {t('dashboard.rowMenu.locate')}
            </Item>
          )}
          {rename && (
            <Item handsOffFocus shortcut={keyOf('rename')} onSelect={() => rename(row)}>
              <Pencil aria-hidden />
              {t('taskDetail.header.rename')}
            </Item>
          )}
          <Separator />
        </>
      )}
      {!isArchived && (
        <>
          <Item shortcut={keyOf('star')} onSelect={() => actions.star(rows)}>
            <Star aria-hidden />
            {t(rows.every(({ task }) => task.starred) ? 'taskDetail.header.unstar' : 'taskDetail.header.star')}
          </Item>
          {unreadIds.length + unreadTargetIds.length > 0 && (
            <Item shortcut={keyOf('read')} onSelect={() => actions.toggleRead(rows)}>
              {unreadIds.length > 0 ? <MailOpen aria-hidden /> : <Mail aria-hidden />}
              {t(unreadIds.length > 0 ? 'dashboard.selection.markRead' : 'task.actions.markUnread')}
            </Item>
          )}
          {stoppableIds.length > 0 && (
            <Item handsOffFocus onSelect={() => void actions.stopAgents(rows)}>
              <CircleStop aria-hidden />
              {t('dashboard.rowMenu.stopAgents', { count: stoppableIds.length })}
            </Item>
          )}
          {isOne ? (
            <StageSubmenu
              task={row.task}
              parts={parts}
              shortcut={keyOf('progress')}
              isLanding={landing === 'progress'}
            />
          ) : (
            <SelectionStages
              rows={rows}
              parts={parts}
              shortcut={keyOf('progress')}
              isLanding={landing === 'progress'}
            />
          )}
          <GroupSubmenu
            rows={rows}
            parts={parts}
            shortcut={keyOf('group')}
            isInList={rowKeys}
            isLanding={landing === 'group'}
          />
          {isOne && actions.orderItems(row)}
          {isOne && open && <ChildTasks task={row.task} parts={parts} onOpen={open} />}
          {isOne && canShare && (
            <Item handsOffFocus onSelect={() => menuRequest.set({ kind: 'share', taskId: row.id })}>
              <Share2 aria-hidden />
              {t('taskSharing.shareTitle')}
            </Item>
          )}
          <Separator />
          <Item handsOffFocus shortcut={keyOf('archive')} onSelect={() => actions.archive(rows)}>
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
      <Item variant="destructive" handsOffFocus shortcut={keyOf('delete')} onSelect={() => actions.remove(rows)}>
        <Trash2 aria-hidden />
        {t('taskDetail.header.delete')}
      </Item>
    </>
  )
}

interface ChildTasksProps extends Pick<TaskRowItemsProps, 'parts'> {
  task: TaskSummary
  onOpen: (row: DashboardTaskRow) => void
}

/** The tasks that this one has handed on. */
function useChildTaskRelations({ relations = [] }: TaskSummary): Rows {
  // Undefined rows count as none, so the submenu is simply absent until there are some.
  const rows = useDashboardRows()
  // Relations of other kinds give an empty array, which `flatMap` drops. The set also takes care
  // of a child that is named twice.
  const childIds = new Set(relations.flatMap(({ relation, taskId }) => (relation === 'parent-of' ? taskId : [])))
  // Filters the dashboard's rows instead of walking the relations: children keep the order of
  // those rows, and one without a row there is neither listed nor counted.
  return childIds.size > 0 ? (rows?.filter(({ id }) => childIds.has(id)) ?? []) : []
}

/**
 * Lists the children in a submenu with their number as the hint, and draws nothing where there are
 * none.
 */
function ChildTasks({ task, parts: { Item, Sub, SubContent, SubTrigger }, onOpen }: ChildTasksProps) {
  const t = useTranslation()
  const children = useChildTaskRelations(task)
  if (children.length === 0) return null
  return (
    <Sub>
      <SubTrigger>
        <ListTree aria-hidden />
        <MenuRowLabel label={t('dashboard.rowMenu.children')} hint={`${children.length}`} />
      </SubTrigger>
      <SubContent>
        {children.map((child) => (
          <Item key={child.id} handsOffFocus onSelect={() => onOpen(child)}>
            <StageGlyph stage={child.stageUnderlying} />
            {child.title}
          </Item>
        ))}
      </SubContent>
    </Sub>
  )
}

interface SelectionProps extends Pick<TaskRowItemsProps, 'rows' | 'parts'> {
  shortcut: string | undefined
  /**
   * Opens the submenu together with the menu, for a key that leads straight to this part.
   */
  isLanding: boolean
}

/**
 * The stage submenu for several rows. It marks no current stage, since the rows may stand in
 * different ones, and applies the chosen one to all of them.
 */
function SelectionStages({ rows, parts, shortcut, isLanding }: SelectionProps) {
  const { Item, Separator, Sub, SubContent, SubTrigger } = parts
  const t = useTranslation()
  const apply = useApplyStageToSelection()
  // Hands over each row's underlying stage with its source and evidence, not the `stage` by which
  // the rows are grouped into sections.
  const states = rows.map(({ task, stageUnderlying, stageSource, stageEvidence }) => ({
    task,
    effective: stageUnderlying,
    source: stageSource,
    evidence: stageEvidence,
  }))
  // The stages come in the order of `taskStages`. The last entry passes null in place of a stage.
  return (
    <Sub defaultOpen={isLanding}>
      <SubTrigger shortcut={shortcut}>{t('dashboard.stage.menu.label')}</SubTrigger>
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

/**
 * The anchor of a form that is asked for outside a list, where there is no card of a row to place
 * it by.
 */
const nowhere = () => null

/**
 * Moves all rows into one group or out of their groups, and leads to the forms for editing a group
 * and for making a new one.
 */
function GroupSubmenu({ rows, parts, shortcut, isLanding, isInList }: SelectionProps & { isInList: boolean }) {
  const { Item, Sub, SubContent, SubTrigger } = parts
  const t = useTranslation()
  const { data: groups = [] } = useTaskGroups()
  const setGroup = useSetTaskGroup()
  const taskIds = rows.map(({ id }) => id)
  const titles = rows.map(({ title }) => title)
  // The first id is there, because `TaskRowItems` draws nothing without rows. With several rows,
  // the form is anchored to the first one's card.
  const formAnchor = isInList ? taskCard(taskIds[0]!) : nowhere
  // The group that all rows share, or undefined. Rows in g1, g1 and g2 share none, so there is no
  // hint, no marker and no entry for editing. This looks through archived groups as well: such a
  // group is still named in the hint and can be edited, though the list below leaves it out.
  const own = groups.find(({ id }) => rows.every(({ task }) => task.groupId === id))
  // Choosing the shared group again changes nothing. The entry for no group appears once any row
  // has a group, so a mixed selection can be cleared in one go. A new group is requested with the
  // task ids, while editing passes the group itself.
  return (
    <Sub defaultOpen={isLanding}>
      <SubTrigger shortcut={shortcut}>
        <FolderKanban aria-hidden />
        <MenuRowLabel label={t('taskDetail.header.group')} hint={own?.name} />
      </SubTrigger>
      <SubContent>
        {groups
          .filter(({ archived }) => !archived)
          .map(({ id, name, color }) => (
            <Item key={id} onSelect={() => id !== own?.id && void setGroup({ taskIds, titles, groupId: id })}>
              <GroupSwatch color={color} />
              {name}
              {id === own?.id && <CurrentStageMarker />}
            </Item>
          ))}
        {rows.some(({ task }) => task.groupId) && (
          <Item onSelect={() => void setGroup({ taskIds, titles, groupId: null })}>
            <GroupSwatch color={null} />
            {t('taskDetail.header.noGroup')}
          </Item>
        )}
        {own && (
          <Item
            handsOffFocus
            onSelect={() => menuRequest.set({ kind: 'group', target: { group: own }, anchor: formAnchor })}
          >
            <Pencil aria-hidden />
            {t('taskGroup.menu.edit', { name: own.name })}
          </Item>
        )}
        <Item
          handsOffFocus
          onSelect={() => menuRequest.set({ kind: 'group', target: { taskIds }, anchor: formAnchor })}
        >
          <Plus aria-hidden />
          {t('taskDetail.header.newGroup')}
        </Item>
      </SubContent>
    </Sub>
  )
}
