/*
 * Joins two ways of moving tasks, the pointer gesture on cards and the keyboard commands, into one
 * path. Each makes a `DragPlan` for the rows that move, and `dispatchDrop` looks up the verdict
 * for the chosen key, then either opens the dialog for a new group or hands the split drops to
 * `useDropEffects`. What is under way is read from `dashboardDragStore`: `DragFollower` subscribes
 * to it and from there unfolds columns, announces targets and draws the bar and pill. The gesture
 * controller lives as long as `root` does and reaches current props through `latest`.
 */
import { Archive, ArchiveRestore, FolderPlus, MailOpen, Mail, RotateCcw } from 'lucide-react'
import { useEffect, useMemo, useRef, useState, type CSSProperties } from 'react'
import { createPortal } from 'react-dom'
import type { BucketContext } from '#common/attention/task-rows.ts'
import { evidenceStages } from '#common/tasks/completion/effective-stage.ts'
import type { TaskStage } from '#common/records/task-stage.ts'
import type { OrderAnchor, TaskGroup } from '#common/tasks/organising.ts'
import { DropBar } from '#ui/components/chips/drop-bar.tsx'
import { announceText, clearAnnouncedText } from '#ui/components/primitives/announce-text.ts'
import { commandDeclined } from '#ui/components/primitives/hotkeys/command-bus.ts'
import { useCommandBus } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { useZoneCommand } from '#ui/components/primitives/hotkeys/use-zone-command.ts'
import type { KeyboardZoneRef } from '#ui/components/primitives/hotkeys/zones.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { isCompactLayout } from '#ui/foundation/compact-layout.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import { columnFoldKey } from '#ui/dashboard/lists/board/column-folds.ts'
import { openRowMenu } from '#ui/dashboard/menus/task-list-menu.tsx'
import { readCellKey, type DashboardSection } from '#ui/dashboard/model/grouping/sections.ts'
import type { DashboardTaskRow } from '#ui/tasks/rows/task-rows.ts'
import type { StoredFlags } from '#ui/shell/panels/stored-flags.ts'
import { StageGlyph } from '#ui/tasks/stages/stage-glyph.tsx'
import styles from './drag.module.css'
import { chipLabel, dropTargetName, dropTargetText, pillText, type DropNames } from './drop-names.ts'
import type { ManualOrder } from './effects/use-manual-order.tsx'
import { useDropEffects, type DropVia } from './effects/use-drop-effects.ts'
import { createDashboardDragController } from './gesture/drag-controller.ts'
import { dashboardDragStore, type DashboardDrag as Drag } from './gesture/drag-store.ts'
import { describeDropTarget, pillOf, planDrag, splitManyDrop, type DragPlan } from './rules/drag-plan.ts'
import { chipTarget, isChipTarget, pillTarget, type ChipKey } from './rules/drop-keys.ts'
import type { DropView } from './rules/drop-rules.ts'
import { useGroupDrag } from './use-group-drag.ts'
import { useFoldedDropUnfold } from './use-folded-drop-unfold.ts'

export interface DashboardDragProps {
  /** Around the list whose cards can be dragged. */
  root: HTMLElement | null
  scroller: HTMLElement | null
  isBoard: boolean
  view: DropView
  /**
   * The items must be the same objects that `focusedRows` gives, since `moveStage` finds a row's
   * section by identity.
   */
  sections: readonly DashboardSection<DashboardTaskRow>[]
  rowsById: ReadonlyMap<string, DashboardTaskRow>
  /** The rows that go along with this one: all that are picked, if it is among them. */
  targetsOf: (taskId: string) => readonly DashboardTaskRow[]
  folds: Pick<StoredFlags, 'isCollapsed' | 'toggle'>
  context: BucketContext
  groups: readonly TaskGroup[]
  labelOf: (sectionKey: string) => string
  order: ManualOrder
  archive: (rows: readonly DashboardTaskRow[]) => Promise<boolean>
  zone: KeyboardZoneRef
  /** The rows that a key of the list is for. */
  focusedRows: () => readonly DashboardTaskRow[]
}

/** Lets the cards of a list be dragged by mouse and finger, and draws what stands around them on their way. */
export function DashboardDrag(props: DashboardDragProps) {
  const { root, rowsById, labelOf, groups, order } = props
  const t = useTranslation()
  // The ids for the new group's dialog. `undefined` keeps it closed.
  const [newGroup, setNewGroup] = useState<readonly string[]>()
  const names: DropNames = { t, labelOf, groups, rowsById }
  const effects = useDropEffects({
    view: props.view,
    context: props.context,
    archive: props.archive,
    placeByHand: order.place,
  })

  // `now` is read at each call, so the rules judge by the moment the plan is made and not by the
  // last render.
  const plan = (row: DashboardTaskRow, rows: readonly DashboardTaskRow[], originKey: string): DragPlan =>
    planDrag({ ...props, row, rows, originKey, now: Date.now() })

  // The shared end of a pointer drop and a key press. Only the caller knows `anchor` and `focus`;
  // what happens to each row comes from the plan, so a plan must have been made for these very
  // rows.
  function dispatchDrop(
    current: DragPlan,
    key: string,
    via: DropVia,
    anchor: OrderAnchor | null,
    focus: boolean,
  ): void {
    const verdict = current.verdicts.get(key)
    const action = verdict?.kind === 'accepts' ? verdict.drop.action : undefined
    // This drop needs a dialog first, so it returns before any effect runs. With `a` and `b`
    // groupable and dropped on `c`, the dialog opens for `a`, `b` and `c`.
    if (action?.kind === 'group-with') {
      setNewGroup([...current.groupable, action.taskId])
      return
    }
    const isChip = isChipTarget(key)
    const { drops, refused } = splitManyDrop(current, key)
    // An anchor counts only where cards stand in an order by hand or the drop itself is a reorder.
    // A chip has no place between cards, so there both `order` and `locate` are off. A drop into a
    // section of a sorted list is the reverse case: no anchor is passed on, and `locate` is true.
    const isPlaced = order.isManual || action?.kind === 'reorder'
    effects.drop({
      drops,
      refused,
      via,
      key,
      target: dropTargetName(key, current, names),
      order: isPlaced && !isChip ? anchor : null,
      locate: !order.isManual && action?.kind !== 'reorder' && !isChip,
      focus,
    })
  }

  // A new lift ends what the last drop left open, the pending order question and the group dialog,
  // before it is announced. The count comes from the store, so the store has to hold the lifted
  // ids by now; without them it counts as one card.
  function onLift(taskId: string): void {
    order.cancel()
    setNewGroup(undefined)
    const count = dashboardDragStore.read()?.taskIds.length ?? 1
    announceText(
      count > 1
        ? t('dashboard.drop.liftedMany', { count })
        : t('dashboard.drop.lifted', { title: rowsById.get(taskId)?.title ?? '' }),
    )
  }
  // Rebuilt on every render and read through the ref, so the long-lived controller below sees
  // current rows, effects and order.
  const latest = useLatest({
    scroller: () => props.scroller,
    // The grabbed card itself must be movable. Others picked with it may not be: `plan` filters
    // those out, so of three picked cards with one that can't move, the other two travel.
    canLift: (taskId: string) => props.targetsOf(taskId).length > 0 && effects.canMove(taskId),
    isManual: () => order.isManual,
    // A task still being launched can't serve as a neighbour to place others by.
    isAnchor: (taskId: string) => order.isReady && rowsById.get(taskId)?.pendingLaunch === undefined,
    plan(taskId: string, originKey: string) {
      const row = rowsById.get(taskId)
      const rows = props.targetsOf(taskId).filter(({ id }) => effects.canMove(id))
      // Gives `undefined` when the row has left the list in the meantime.
      return row && plan(row, rows, originKey)
    },
    ghostBeside: () => !isCompactLayout(),
    onLift,
    // Stays silent unless the verdict for this key is a refusal with a reason.
    onRefused(taskId: string, key: string) {
      const refusal = refusalText(dashboardDragStore.read()?.plan, key, t)
      if (refusal) toast.info({ title: refusal, message: rowsById.get(taskId)?.title })
    },
    dispatchDrop,
  })
  // Depends on `root` alone in practice, so a render in the middle of a drag doesn't tear the
  // controller down. Each callback therefore goes through `latest.current` when it is called;
  // passing the functions themselves would freeze the values of the render that ran this effect.
  // The returned function is React's cleanup.
  useEffect(() => {
    if (!root) return
    return createDashboardDragController(root, {
      scroller: () => latest.current.scroller(),
      canLift: (taskId) => latest.current.canLift(taskId),
      isManual: () => latest.current.isManual(),
      isAnchor: (taskId) => latest.current.isAnchor(taskId),
      plan: (taskId, originKey) => latest.current.plan(taskId, originKey),
      ghostBeside: () => latest.current.ghostBeside(),
      onLift: (taskId) => latest.current.onLift(taskId),
      onDrop: (dropped, key, via, anchor, focusedId) =>
        latest.current.dispatchDrop(dropped, key, via, anchor, focusedId !== null),
      onRefused: (taskId, key) => latest.current.onRefused(taskId, key),
      onRest: openRowMenu,
    })
  }, [root, latest])

  // `shownIds` keeps the order of the sections and takes only those whose key is a group of this
  // view.
  const groupDrag = useGroupDrag({
    root,
    groups,
    shownIds: props.sections.flatMap(({ key }) => (props.view.groupIds.has(key) ? [key] : [])),
  })
  /** Moves by key: a card one stage on or back, and a group of tasks one place. */
  function moveStage(steps: number): typeof commandDeclined | undefined {
    // A focused group takes the key first. Only when it doesn't move is the key meant for cards.
    if (groupDrag.moveFocused(steps)) return undefined
    const rows = props.focusedRows().filter(({ id, task }) => task.status !== 'archived' && effects.canMove(id))
    const [row] = rows
    // The first row sets the goal for all. If it stands at index 1 and another at index 3, a step
    // to the right aims both at index 2.
    const at = row ? evidenceStages.findIndex((stage) => stage === row.stageUnderlying) : -1
    const stage = evidenceStages[at + steps]
    // Both checks on the index are needed. From index 0 a step back reads index -1, which is
    // `undefined`, but an unknown stage at -1 plus one step would wrongly land on the first stage
    // without `at < 0`.
    if (!row || at < 0 || !stage) return commandDeclined
    const originKey = props.sections.find(({ items }) => items.includes(row))?.key ?? ''
    // Aims at the stage's chip, so a key press meets the same verdicts and refusals as a drop
    // there. A chip takes no anchor, hence `null`.
    dispatchDrop(plan(row, rows, originKey), chipTarget(stage), 'keyboard', null, true)
    return undefined
  }
  const bus = useCommandBus()
  useZoneCommand(bus, 'move-task-stage-left', () => moveStage(-1), { zone: props.zone })
  useZoneCommand(bus, 'move-task-stage-right', () => moveStage(1), { zone: props.zone })

  return (
    <>
      <DragFollower {...props} names={names} />
      {order.popover}
      {newGroup && <TaskGroupDialog target={{ taskIds: newGroup }} onClose={() => setNewGroup(undefined)} />}
    </>
  )
}

/** What changes while cards are on their way, apart from all that stays. */
function DragFollower({ root, isBoard, folds, sections, names }: DashboardDragProps & { names: DropNames }) {
  // Subscribing here and not in `DashboardDrag` keeps the renders of a moving drag out of the
  // parent.
  const drag = usePageValue(dashboardDragStore)
  // A cell of a grouped board belongs to its bucket's column; any other key is its own column.
  const columnOf = (key: string) => readCellKey(key)?.bucketKey ?? key
  const { overKey = null, plan } = drag ?? {}
  // Folded columns exist for the board only, so in a plain list nothing is ever unfolded.
  const isFolded = isBoard && overKey !== null && folds.isCollapsed(columnFoldKey(columnOf(overKey)))
  useFoldedDropUnfold({
    draggedIds: drag?.taskIds,
    overColumn: isFolded && plan?.targets.has(overKey) ? columnOf(overKey) : null,
    // True once one of the dragged tasks shows up in the column, in whichever section of it.
    landedIn: (column, ids) =>
      sections.some(({ items, key }) => columnOf(key) === column && items.some(({ id }) => ids.includes(id))),
    unfold(column) {
      // `toggle` flips the state, so without this check a column that is already open would be
      // folded.
      if (folds.isCollapsed(columnFoldKey(column))) folds.toggle(columnFoldKey(column))
    },
  })
  useDropTargetAnnouncement(drag, names)
  // The hooks above run without a drag too, because the end of a drag is what clears the
  // announcement. Only the drawing waits for `drag` and `root`.
  return drag && root && createPortal(<DragSurroundings drag={drag} root={root} names={names} />, document.body)
}

/**
 * Serves both the toast after a refused drop and the text beside the bar. No key, no plan and an
 * accepted drop all give `undefined`.
 */
function refusalText(plan: DragPlan | undefined, key: string | null, t: DropNames['t']): string | undefined {
  const verdict = key === null ? undefined : plan?.verdicts.get(key)
  return verdict?.kind === 'refuses' ? t(`dashboard.drop.refused.${verdict.reason}`) : undefined
}

/** Says what the cards are over whenever that changes. */
function useDropTargetAnnouncement(drag: Drag | null, names: DropNames): void {
  const text = drag && dropTargetText(describeDropTarget(drag), drag.taskIds.length, names)
  // Keeps the last spoken text, because `text` is already `null` when the drag ends and its
  // announcement has to be cleared.
  const last = useRef<string>(undefined)
  const isDragging = drag !== null
  // Keyed by the text itself, so movement within one target isn't announced again. Over nothing
  // the last text stays until the drag ends or another target is reached.
  useEffect(() => {
    if (text === null) return
    announceText(text)
    last.current = text
  }, [text])
  useEffect(() => {
    if (isDragging || last.current === undefined) return
    clearAnnouncedText(last.current)
    last.current = undefined
  }, [isDragging])
}

/**
 * Makes a new component at each call, so call it once per stage at module level. Called while
 * rendering, it would give React a new type every time and remount the icon.
 */
const stageIcon = (stage: TaskStage): IconComponent =>
  function StageIcon() {
    return <StageGlyph stage={stage} />
  }

/**
 * The full `Record` makes the type checker ask for an icon when a `ChipKey` is added.
 */
const chipIcons: Readonly<Record<ChipKey, IconComponent>> = {
  exploration: stageIcon('exploration'),
  development: stageIcon('development'),
  review: stageIcon('review'),
  'on-hold': stageIcon('on-hold'),
  later: stageIcon('later'),
  done: stageIcon('done'),
  reopen: RotateCcw,
  'mark-read': MailOpen,
  'mark-unread': Mail,
  archive: Archive,
  restore: ArchiveRestore,
}

interface SurroundingsProps {
  drag: Drag
  root: HTMLElement
  names: DropNames
}

function DragSurroundings({ drag, root, names }: SurroundingsProps) {
  const { hovered, overKey, plan } = drag
  const { t } = names
  // Measured once at mount, so the bar stays put while cards move. This component unmounts when
  // the drag ends, so the next drag measures anew.
  const [place] = useState(() => barPlace(root))
  const chips = useMemo(
    () =>
      plan.bar.map(({ group, key }) => ({
        dropKey: chipTarget(key),
        group,
        icon: chipIcons[key],
        label: chipLabel(t, key),
      })),
    [plan, t],
  )
  const refusal = refusalText(plan, overKey, t)
  // The pill needs a hovered card and an entry for that card in the plan; if either is missing,
  // none is drawn.
  const pillKey = hovered && pillTarget(hovered.taskId)
  const pill = pillKey && pillOf(plan, pillKey)
  return (
    <>
      <div className={styles.bar} style={place}>
        <DropBar chips={chips} hotKey={overKey} />
        {refusal && (
          <span aria-hidden className={styles.refusal}>
            {refusal}
          </span>
        )}
      </div>
      {pill && (
        <div
          aria-hidden
          data-drop-key={pillKey}
          data-hot={overKey === pillKey ? '' : undefined}
          className={styles.pill}
          style={pillPlace(hovered.box)}
        >
          <FolderPlus className={iconClass('sm')} />
          <span>{pillText(pill, names)}</span>
        </div>
      )}
    </>
  )
}

/**
 * Used both between the bar and the window's top and between the pill and the card's right edge.
 */
const gapPx = 8
/** Above the toolbar, for a bar of several lines. */
const leastRoomPx = 120

/** Over the list's toolbar while that is in sight, and over its first rows else. It grows upwards, away from the list. */
function barPlace(root: HTMLElement): CSSProperties {
  // Without a mark, the side edges come from the board or list. If that is missing too, `left` and
  // `width` stay `undefined` and are left to the stylesheet.
  const mark = root.closest('section')?.querySelector('[data-drop-bar-place]')?.getBoundingClientRect()
  const { left, width } = mark ?? root.querySelector('[data-board], ul')?.getBoundingClientRect() ?? {}
  // In a window 900 high, a mark from 200 to 240 gives `bottom: 660`, so the bar's lower edge
  // meets the mark's and extra lines go upwards. A mark whose top is at 120 or less gives `top: 8`
  // instead.
  const isInSight = mark !== undefined && mark.top > leastRoomPx
  return { left, width, ...(isInSight ? { bottom: innerHeight - mark.bottom } : { top: gapPx }) }
}

/**
 * Needed to centre the pill: on a card at top 100 with height 60 it gets top 100 + (60 - 24) / 2 =
 * 118. A card that reaches past the window's right edge is cut to the window's width, so the pill
 * still sits 8 pixels inside.
 */
const pillHeightPx = 24

/** At the end of the card, where the ghost leaves it free. */
const pillPlace = ({ height, right, top }: Pick<DOMRect, 'top' | 'right' | 'height'>): CSSProperties => ({
  right: innerWidth - Math.min(right, innerWidth) + gapPx,
  top: top + (height - pillHeightPx) / 2,
})
