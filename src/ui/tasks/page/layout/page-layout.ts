import { isRecord, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import { parseSelectionKey, selectionKey, taskSlots, type TaskSlot } from '#ui/work/tasks/selection.ts'
import { emptySlots, type SlotStates, type SlotTabState } from '../slots/slot-state.ts'
import { noPaneTabs, readStoredPaneGroup, type PaneTabState } from '../tabs/pane-tabs.ts'

/** What a person has open on a task's page. Each of the two layouts keeps its own. */
export interface TaskPageLayout {
  slots: SlotStates
  /** Slots that keep their tabs, and are not shown. */
  hidden: readonly TaskSlot[]
  /** The slot in which the person works. */
  focused: TaskSlot
  panes: PaneTabState
}

const emptyLayout: TaskPageLayout = { slots: emptySlots, hidden: [], focused: 'chat', panes: noPaneTabs }

export interface LayoutStore extends Omit<PageValue<TaskPageLayout>, 'set'> {
  /** Nothing changes when the very layout is answered. */
  update(change: (layout: TaskPageLayout) => TaskPageLayout): void
}

const keyPrefix = 'orvane.taskPage.'

/** The layout as this browser has last stored it. Every change is stored at once, so that a reload loses nothing. */
export function createLayoutStore(taskId: string): LayoutStore {
  const storageKey = `${keyPrefix}${taskId}`
  const value = createPageValue(readStoredLayout(localStorage.getItem(storageKey)))
  return {
    read: value.read,
    subscribe: value.subscribe,
    update(change) {
      const next = change(value.read())
      if (next === value.read()) return
      value.set(next)
      logFailure('storing the tabs of a task', store(storageKey, next))
    },
  }
}

async function store(storageKey: string, { slots, ...layout }: TaskPageLayout): Promise<void> {
  const stored = taskSlots.map((slot) => [slot, { ...slots[slot], tabs: slots[slot].tabs.map(selectionKey) }])
  localStorage.setItem(storageKey, JSON.stringify({ ...layout, slots: Object.fromEntries(stored) }))
}

/** Tasks that are gone leave nothing behind. */
export function forgetLayoutsExcept(taskIds: ReadonlySet<string>): void {
  const keys = Object.keys(localStorage).filter((key) => key.startsWith(keyPrefix))
  for (const key of keys) if (!taskIds.has(key.slice(keyPrefix.length))) localStorage.removeItem(key)
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((each): each is string => typeof each === 'string') : []
const slotsOf = (value: unknown): TaskSlot[] => taskSlots.filter((slot) => textsOf(value).includes(slot))

/** What another version has stored, or somebody has broken, reads as far as it fits. */
export function readStoredLayout(text: string | null): TaskPageLayout {
  const stored = recordOf(parseJson(text ?? ''))
  if (!stored) return emptyLayout
  const slots = taskSlots.map((slot) => [slot, readStoredSlot(recordOf(stored.slots)?.[slot])])
  return {
    slots: Object.fromEntries(slots) as SlotStates,
    hidden: slotsOf(stored.hidden),
    focused: slotsOf([stored.focused])[0] ?? 'chat',
    panes: readStoredPanes(stored.panes),
  }
}

function readStoredSlot(stored: unknown): SlotTabState {
  const { tabs, activeKey, previewKey, split } = recordOf(stored) ?? {}
  const selections = [...new Set(textsOf(tabs))].flatMap((key) => parseSelectionKey(key) ?? [])
  const heldKey = (key: unknown) => selections.map(selectionKey).find((held) => held === key) ?? null
  return {
    tabs: selections,
    activeKey: heldKey(activeKey),
    previewKey: heldKey(previewKey),
    split: split === true && selections.length > 1,
  }
}

function readStoredPanes(stored: unknown): PaneTabState {
  if (!isRecord(stored) || !Array.isArray(stored.groups)) return noPaneTabs
  const seen = new Set<string>()
  const isNew = (key: string) => !seen.has(key) && seen.add(key)
  const groups = stored.groups
    .flatMap((group) => readStoredPaneGroup(group) ?? [])
    .filter(({ id }, at, all) => all.findIndex((other) => other.id === id) === at)
    .map((group) => ({ ...group, pinned: group.pinned.filter(isNew), tabs: group.tabs.filter(isNew) }))
  const activeGroupId = groups.find(({ id }) => id === textOf(stored.activeGroupId))?.id ?? groups[0]?.id ?? null
  return {
    groups,
    activeGroupId,
    closed: textsOf(stored.closed),
    grid: stored.grid ?? null,
    ...(stored.cleared === true && { cleared: true }),
  }
}
