import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { mostOpenItems } from './dashboard-search.ts'

/** The items beside the list. */
export interface OpenItemsState {
  open: readonly string[]
  pinned: readonly string[]
  active: string | null
  /** The last used one first; also some that are closed. What is missing was used before them. */
  recent?: readonly string[]
}

/** How a row was pressed. The `focused` ones close what they open when it is there alone. */
export type SelectionGesture = 'toggle' | 'range' | 'press' | 'first' | 'press-focused' | 'first-focused' | 'repeat'

const activate = (state: OpenItemsState, id: string): OpenItemsState => ({ ...state, active: id })

const showOnly = (state: OpenItemsState, id: string): OpenItemsState => ({
  open: [id],
  pinned: state.pinned.filter((each) => each === id),
  active: id,
})

function close(state: OpenItemsState, id: string): OpenItemsState {
  const place = state.open.indexOf(id)
  const open = state.open.filter((each) => each !== id)
  const neighbour = open[Math.min(place, open.length - 1)] ?? null
  return {
    open,
    pinned: state.pinned.filter((each) => each !== id),
    active: state.active === id ? neighbour : state.active,
  }
}

/** Open items that are neither a task nor what `isOther` knows. Until the tasks are read, each may be one. */
export const listGoneItems = (
  { open }: OpenItemsState,
  tasks: readonly Pick<TaskSummary, 'id'>[] | undefined,
  isOther: (id: string) => boolean,
): string[] => (tasks ? open.filter((id) => !isOther(id) && !tasks.some((task) => task.id === id)) : [])

/** Without the panels of tasks that are gone: the address keeps their ids, so an undone removal brings them back. */
export const closeGoneItems = (state: OpenItemsState, gone: readonly string[]): OpenItemsState =>
  gone.reduce(close, state)

/** How long ago each was used: the highest is given up first. */
const ageOf = ({ recent = [] }: OpenItemsState, id: string) => (recent.includes(id) ? recent.indexOf(id) : Infinity)

/** One more than there is room for takes the place of the one that wasn't used for longest, unless that is pinned. */
function openAt(state: OpenItemsState, id: string, position: number): OpenItemsState {
  if (state.open.includes(id)) return activate(state, id)
  const isFull = state.open.length >= mostOpenItems
  const unpinned = state.open.filter((each) => !state.pinned.includes(each))
  const free = unpinned.filter((each) => each !== state.active)
  const oldest = Math.max(...free.map((each) => ageOf(state, each)))
  const given = free.find((each) => ageOf(state, each) === oldest) ?? unpinned[0] ?? state.open[0]!
  const kept = isFull ? close(state, given) : state
  return { ...kept, open: kept.open.toSpliced(position, 0, id), active: id }
}

export function showOpenItem(
  state: OpenItemsState,
  id: string,
  replaced?: string,
  position = state.open.length,
): OpenItemsState {
  if (replaced !== undefined && state.open.includes(replaced)) {
    if (replaced === id) return activate(state, id)
    const pinned = state.pinned.map((each) => (each === replaced ? id : each))
    if (state.open.includes(id)) return activate(close({ ...state, pinned: [...new Set(pinned)] }, replaced), id)
    return { open: state.open.map((each) => (each === replaced ? id : each)), pinned, active: id }
  }
  const [only] = state.open
  if (state.open.length === 1 && only !== id && !state.pinned.includes(only!)) return showOnly(state, id)
  return openAt(state, id, position)
}

export interface OpenPlan {
  toOpen: readonly string[]
  /** How many of the items aren't open yet; there may be no room for all. */
  candidates: number
}

/** What opening a whole group would add to what is open. */
export function planOpenGroup(open: ReadonlySet<string>, ids: readonly string[]): OpenPlan {
  const closed = ids.filter((id) => !open.has(id))
  return { toOpen: closed.slice(0, Math.max(0, mostOpenItems - open.size)), candidates: closed.length }
}

/** The person goes on at the first of them. */
export function openGroup(state: OpenItemsState, ids: readonly string[]): OpenItemsState {
  const { toOpen } = planOpenGroup(new Set(state.open), ids)
  const open = [...state.open, ...toOpen]
  return { ...state, open, active: ids.find((id) => open.includes(id)) ?? state.active }
}

/** `ids`: the rows in the order of the list. */
export function pressOpenItem(
  state: OpenItemsState,
  id: string,
  gesture: SelectionGesture,
  ids: readonly string[],
): OpenItemsState {
  const { open, active } = state
  const isOpen = open.includes(id)
  switch (gesture) {
    case 'toggle':
      return isOpen ? close(state, id) : openAt(state, id, open.length)
    case 'range': {
      if (id === active) return state
      const [from, to] = [ids.indexOf(active ?? ''), ids.indexOf(id)]
      if (from < 0 || to < 0) return showOnly(state, id)
      const between = ids.slice(Math.min(from, to), Math.max(from, to) + 1).filter((each) => !open.includes(each))
      const room = Math.max(0, mostOpenItems - open.length)
      const added = room === 0 ? [] : from < to ? between.slice(-room) : between.slice(0, room)
      if (!isOpen && !added.includes(id)) return showOnly(state, id)
      return { ...state, open: [...open, ...added], active: id }
    }
    case 'press-focused':
    case 'first-focused':
      if (isOpen && open.length === 1) return close(state, id)
      return pressOpenItem(state, id, 'press', ids)
    case 'press':
    case 'first':
      return isOpen && active !== id ? activate(state, id) : showOnly(state, id)
    case 'repeat':
      return isOpen ? activate(state, id) : showOnly(state, id)
  }
}
