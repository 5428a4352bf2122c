/*
 * Holds the open tabs of a task as immutable state and changes it through one reducer. Each action
 * finds the group that holds a key, edits a copy of that group and puts it back, while small
 * helpers decide what is shown when a tab or a group goes. Closing also records keys in `closed`,
 * from which `reopenClosed` takes them again. Actions without effect hand back the same object, so
 * callers can compare by identity. The reader at the end checks a stored group before it may
 * become part of such a state.
 */
import { recordOf, textOf } from '#common/json/read.ts'

/** One column of tabs. Its order is that of `pinned` and then `tabs`. */
export interface PaneTabGroup {
  id: string
  /**
   * A pinned key is never the preview: pinning clears `previewKey`. Closing to the left, to the
   * right or around a tab spares pinned ones.
   */
  pinned: readonly string[]
  /** The preview among them. */
  tabs: readonly string[]
  /** Gives its place to the next preview that opens in this group. */
  previewKey: string | null
  /**
   * The tab that the group shows, pinned or not. It is null in an emptied group, or where a stored
   * key matched no tab.
   */
  activeKey: string | null
}

/** What is open for a task, as keys of tabs. A key stands in one place at most. */
export interface PaneTabState {
  /** Left to right. */
  groups: readonly PaneTabGroup[]
  /**
   * Null while there are no groups. When the active group goes, `dropGroup` or `prune` names
   * another.
   */
  activeGroupId: string | null
  /** The last one was closed last. */
  closed: readonly string[]
  /** How the groups are laid out, as the layout itself has stored it. */
  grid: unknown
  /** The person has closed everything: nothing opens by itself then. */
  cleared?: true
}

export type PaneTabMode = 'preview' | 'permanent'
/**
 * `group` closes pinned tabs too and needs no anchor. The others are measured from `anchorKey`.
 */
export type CloseScope = 'group' | 'others' | 'left' | 'right'

export type PaneTabAction =
  | {
      type: 'open'
      key: string
      mode: PaneTabMode
      /** Beside the active group, in one of its own. */
      target?: 'beside'
      /**
       * Used only when a group has to be made: for `beside`, or when no group is active.
       */
      newGroupId: string
      /** A link leaves a preview alone that is not a file. */
      fromLink?: { fileKeys: readonly string[] }
    }
  | { type: 'openMany'; keys: readonly string[] }
  | { type: 'promote' | 'close' | 'pin' | 'unpin' | 'activate'; key: string }
  | { type: 'replace'; fromKey: string; toKey: string; activate?: boolean }
  | { type: 'closeMany'; groupId: string; scope: CloseScope; anchorKey?: string }
  | { type: 'move'; key: string; groupId: string; index: number; pinned?: boolean }
  | { type: 'moveWithin'; groupId: string; key: string; direction: 'left' | 'right' }
  | { type: 'activateGroup'; groupId: string }
  /** Shows a tab of the active group, by its place there. */
  | { type: 'activateIndex'; index: number }
  | { type: 'cycle'; direction: 'next' | 'previous' }
  | { type: 'reopenClosed' }
  | { type: 'setGrid'; grid: unknown }
  | { type: 'prune'; validKeys: ReadonlySet<string> }

export const noPaneTabs: PaneTabState = { groups: [], activeGroupId: null, closed: [], grid: null }

/**
 * Beyond this many entries, the ones closed longest ago are dropped.
 */
const maxClosed = 50
/**
 * The id for a group that `openMany` or `reopenClosed` makes when none is active, since their
 * actions bring no id.
 */
const firstGroupId = 'first'

/**
 * The reading order from left to right. Cycling, `activateIndex` and the scopes of `closeMany`
 * count places in this list, so pinned tabs come first there.
 */
export const keysOf = ({ pinned, tabs }: PaneTabGroup): string[] => [...pinned, ...tabs]
const holds = (key: string) => (group: PaneTabGroup) => group.pinned.includes(key) || group.tabs.includes(key)
/**
 * Answers the first match, which is enough because a key stands in one group at most. The edits
 * here keep that rule by taking a key out before they insert it elsewhere.
 */
export const findHolder = ({ groups }: PaneTabState, key: string) => groups.find(holds(key))
export const activeGroupOf = ({ groups, activeGroupId }: PaneTabState) => groups.find(({ id }) => id === activeGroupId)

/** Nothing changed when it answers the very state that it was given. */
export function reducePaneTabs(state: PaneTabState, action: PaneTabAction): PaneTabState {
  switch (action.type) {
    case 'open':
      return open(state, action)
    case 'openMany':
      return openMany(state, action.keys)
    case 'promote':
      // Only the mark goes; the tab keeps its place. For a key that is no preview the same group
      // comes back, and `change` then keeps the state.
      return change(state, action.key, (group) =>
        group.previewKey === action.key ? { ...group, previewKey: null } : group,
      )
    case 'replace':
      return replace(state, action)
    case 'close':
      return close(state, action.key)
    case 'closeMany':
      return closeMany(state, action)
    case 'pin':
      // The tab joins the end of the pinned ones. `without` also ends its preview, and what the
      // group shows is unchanged.
      return change(state, action.key, (group) =>
        group.pinned.includes(action.key)
          ? group
          : { ...without(group, action.key), pinned: [...group.pinned, action.key] },
      )
    case 'unpin':
      // The tab goes to the front of the ordinary ones, next to the pinned ones: `^a ^b c` without
      // the pin on `a` becomes `^b a c`.
      return change(state, action.key, (group) =>
        group.pinned.includes(action.key)
          ? { ...without(group, action.key), tabs: [action.key, ...group.tabs] }
          : group,
      )
    case 'move':
      return move(state, action)
    case 'moveWithin':
      return moveWithin(state, action)
    case 'activate':
      return activate(state, action.key)
    case 'activateGroup':
      return activateGroup(state, action.groupId)
    case 'activateIndex':
      // The current place is ignored. An index outside the group finds no key and leaves the state
      // as it is.
      return activateAt(state, () => action.index)
    case 'cycle': {
      const step = action.direction === 'next' ? 1 : -1
      // Adding `count` keeps the sum from going negative: one step back from place 0 of 3 gives (0
      // - 1 + 3) % 3 = 2, the last tab.
      return activateAt(state, (at, count) => (at + step + count) % count)
    }
    case 'reopenClosed':
      return reopenClosed(state)
    case 'setGrid':
      // Compared by identity, as the layout is unknown here: an equal but newly built one counts
      // as a change.
      return state.grid === action.grid ? state : { ...state, grid: action.grid }
    case 'prune':
      return prune(state, action.validKeys)
  }
}

/**
 * A group with one ordinary tab, which it shows. Only the mode `preview` marks that tab as the
 * preview.
 */
const newGroup = (id: string, key: string, mode: PaneTabMode = 'permanent'): PaneTabGroup => ({
  id,
  pinned: [],
  tabs: [key],
  previewKey: mode === 'preview' ? key : null,
  activeKey: key,
})

/**
 * Builds a new state each time, so callers that must keep identity check for a change first. The
 * group is matched by id and keeps its place.
 */
const withGroup = (state: PaneTabState, group: PaneTabGroup): PaneTabState => ({
  ...state,
  groups: state.groups.map((each) => (each.id === group.id ? group : each)),
})

/**
 * `edit` reports "no change" by returning the group it was given. A key that is not open leaves
 * the state alone too.
 */
function change(state: PaneTabState, key: string, edit: (group: PaneTabGroup) => PaneTabGroup): PaneTabState {
  const group = findHolder(state, key)
  const next = group && edit(group)
  return next === undefined || next === group ? state : withGroup(state, next)
}

/** The caller says which tab is active then. */
const without = (group: PaneTabGroup, key: string): PaneTabGroup => ({
  ...group,
  pinned: group.pinned.filter((each) => each !== key),
  tabs: group.tabs.filter((each) => each !== key),
  previewKey: group.previewKey === key ? null : group.previewKey,
})

/** The tab that comes to the place of the one that goes, else the one before it. */
function leaveKey(group: PaneTabGroup, key: string): PaneTabGroup {
  // Works on places before and after the removal. In `a b* c`, `b` stood at 1, where `c` stands
  // afterwards. In `a b c*` place 2 is empty then, so the last one, `b`, is shown. A tab that was
  // not shown leaves `activeKey` alone.
  const rest = without(group, key)
  if (group.activeKey !== key) return rest
  const keys = keysOf(rest)
  return { ...rest, activeKey: keys[keysOf(group).indexOf(key)] ?? keys.at(-1) ?? null }
}

const isEmpty = ({ pinned, tabs }: PaneTabGroup) => pinned.length + tabs.length === 0

/**
 * The index is taken before the group is filtered out, so it points at the right neighbour
 * afterwards. If the last group goes, the new last one becomes active, and with no group left the
 * id is null.
 */
function dropGroup(state: PaneTabState, groupId: string): PaneTabState {
  const index = state.groups.findIndex(({ id }) => id === groupId)
  const groups = state.groups.filter(({ id }) => id !== groupId)
  const activeGroupId =
    state.activeGroupId === groupId ? ((groups[index] ?? groups.at(-1))?.id ?? null) : state.activeGroupId
  return { ...state, groups, activeGroupId }
}

/** Takes a key out of its group, which goes with its last one. */
function takeOut(state: PaneTabState, group: PaneTabGroup, key: string): PaneTabState {
  // `dropGroup` may move the active group here, so callers that want another one set it
  // afterwards.
  const rest = leaveKey(group, key)
  return isEmpty(rest) ? dropGroup(state, group.id) : withGroup(state, rest)
}

function insertBeside(state: PaneTabState, group: PaneTabGroup): PaneTabState {
  // The place right of the active group, or the far end when there is none. The new group becomes
  // active.
  const index = state.groups.findIndex(({ id }) => id === state.activeGroupId)
  const groups = state.groups.toSpliced(index < 0 ? state.groups.length : index + 1, 0, group)
  return { ...uncleared(state), groups, activeGroupId: group.id }
}

/**
 * Leaves the property out rather than setting it to undefined, as the optional `cleared` can only
 * be true or absent.
 */
function uncleared({ cleared: _cleared, ...state }: PaneTabState): PaneTabState {
  return state
}

function open(state: PaneTabState, action: PaneTabAction & { type: 'open' }): PaneTabState {
  const { key, mode, target, newGroupId, fromLink } = action
  const holder = findHolder(state, key)
  // This must come before the plain case for a held key, which would only show the tab where it
  // is.
  if (holder && target === 'beside') return splitOut(state, holder, key, newGroupId)
  if (holder) {
    // Opening for good ends the preview of this key. Opening a permanent tab as a preview does not
    // turn it back into one.
    const previewKey = mode === 'permanent' && holder.previewKey === key ? null : holder.previewKey
    const isShown = holder.activeKey === key && state.activeGroupId === holder.id
    // The tab is in view and its mark stays, so identity is kept.
    if (isShown && previewKey === holder.previewKey) return state
    return { ...withGroup(state, { ...holder, activeKey: key, previewKey }), activeGroupId: holder.id }
  }

  const group = activeGroupOf(state)
  if (target === 'beside' || !group) return insertBeside(state, newGroup(newGroupId, key, mode))
  const { tabs, previewKey } = group
  // Without a link any preview gives way. A link may only take the place of one of the file tabs
  // that the caller lists.
  const mayReplace = previewKey !== null && (!fromLink || fromLink.fileKeys.includes(previewKey))
  const isPreview = mode === 'preview'
  // In `a ~b c*`, a new preview `d` takes place 1 and gives `a d c`. When the old preview must
  // stay, the place is -1: `d` goes to the end and takes over `previewKey`, which leaves `b` an
  // ordinary tab. A permanent tab goes to the end as well and leaves the preview marked.
  const place = isPreview && mayReplace ? tabs.indexOf(previewKey) : -1
  return withGroup(uncleared(state), {
    ...group,
    tabs: place < 0 ? [...tabs, key] : tabs.with(place, key),
    previewKey: isPreview ? key : previewKey,
    activeKey: key,
  })
}

function splitOut(state: PaneTabState, group: PaneTabGroup, key: string, newGroupId: string): PaneTabState {
  // The only tab of the active group stands alone already, and splitting would just exchange the
  // group's id.
  if (keysOf(group).length === 1 && state.activeGroupId === group.id) return state
  // The tab is taken out first, so that the key never stands in two groups. The new group stands
  // beside the active one, not necessarily beside the old holder: with group 1 active, splitting
  // `b` out of `a* | b c*` gives `a* | b* | c*`. `newGroup` makes it ordinary, without pin or
  // preview.
  return insertBeside(takeOut(state, group, key), newGroup(newGroupId, key))
}

function openMany(state: PaneTabState, keys: readonly string[]): PaneTabState {
  const last = keys.at(-1)
  if (last === undefined) return state
  // Repeated keys count once, and tabs that are open in any group stay where they are. From `b, a,
  // c` with `a` open, only `b` and `c` are added.
  const added = [...new Set(keys)].filter((key) => !findHolder(state, key))
  const group = activeGroupOf(state)
  if (added.length === 0) return activate(state, last)
  const opened = group
    ? withGroup(uncleared(state), { ...group, tabs: [...group.tabs, ...added] })
    : insertBeside(state, { ...newGroup(firstGroupId, last), tabs: added })
  // The last key asked for is shown, even when it was open before, in this group or another.
  return activate(opened, last)
}

/**
 * Puts one key in the place of another, pinned or not. With `activate: false` the active group
 * stays, unless it is emptied by the removal.
 */
function replace(state: PaneTabState, action: PaneTabAction & { type: 'replace' }): PaneTabState {
  const { fromKey, toKey, activate: isActivated = true } = action
  const group = findHolder(state, fromKey)
  if (!group || fromKey === toKey) return state
  const other = findHolder(state, toKey)
  // The new key is open in another group and stays there, so only the old one goes. It is not
  // recorded as closed.
  if (other && other !== group) {
    const next = takeOut(state, group, fromKey)
    return isActivated ? activate(next, toKey) : next
  }
  // Where the new key stands in the same group already, it comes to the old one's place.
  const rest = other ? without(group, toKey) : group
  // Maps both lists, so the new key takes over the place and the pin of the old one: `^a ^b* c`
  // with `d` for `b` gives `^a ^d* c`.
  const swap = (keys: readonly string[]) => keys.map((key) => (key === fromKey ? toKey : key))
  const tabs = swap(rest.tabs)
  // Another tab's preview survives. Replacing the preview itself gives a permanent tab, and so
  // does a new key that was the preview before.
  const keepsPreview = rest.previewKey !== null && rest.previewKey !== fromKey && tabs.includes(rest.previewKey)
  // Even a quiet replacement moves `activeKey` when the old key was shown, since that key is gone
  // afterwards.
  const next = {
    ...group,
    pinned: swap(rest.pinned),
    tabs,
    previewKey: keepsPreview ? rest.previewKey : null,
    activeKey: isActivated || group.activeKey === fromKey ? toKey : group.activeKey,
  }
  return { ...withGroup(state, next), ...(isActivated && { activeGroupId: group.id }) }
}

/**
 * A key that is closed again moves to the end instead of being listed twice.
 */
const recordClosed = (closed: readonly string[], keys: readonly string[]) =>
  [...closed.filter((key) => !keys.includes(key)), ...keys].slice(-maxClosed)

/** A group that a close has emptied goes, unless it is the last one. */
function settleClose(state: PaneTabState): PaneTabState {
  // With every group empty one stays, the active one if possible, so later tabs have somewhere to
  // open. `cleared` is set here and nowhere else.
  if (state.groups.every(isEmpty)) {
    const group = activeGroupOf(state) ?? state.groups[0]
    return { ...state, groups: group ? [group] : [], activeGroupId: group?.id ?? null, cleared: true }
  }
  // At least one group has tabs at this point, so dropping the empty ones cannot remove them all.
  return state.groups.filter(isEmpty).reduce((next, { id }) => dropGroup(next, id), state)
}

function close(state: PaneTabState, key: string): PaneTabState {
  const group = findHolder(state, key)
  if (!group) return state
  // Uses `leaveKey` and not `takeOut`: an emptied group must still be there for `settleClose`,
  // which decides whether it stays.
  return settleClose({ ...withGroup(state, leaveKey(group, key)), closed: recordClosed(state.closed, [key]) })
}

function closeMany(state: PaneTabState, action: PaneTabAction & { type: 'closeMany' }): PaneTabState {
  const { groupId, scope, anchorKey } = action
  const group = state.groups.find(({ id }) => id === groupId)
  if (!group) return state
  if (scope === 'group') {
    // Recorded from right to left, so the leftmost tab counts as closed last and reopening
    // restores the order from left to right.
    const closed = recordClosed(state.closed, keysOf(group).toReversed())
    // Where other groups exist, this one goes whole and a neighbour becomes active if it was. The
    // only group is emptied instead and keeps its id.
    if (state.groups.length > 1) return settleClose({ ...dropGroup(state, groupId), closed })
    const emptied: PaneTabGroup = { id: group.id, pinned: [], tabs: [], previewKey: null, activeKey: null }
    return settleClose({ ...withGroup(state, emptied), closed })
  }

  const keys = keysOf(group)
  const anchor = keys.indexOf(anchorKey ?? '')
  // An anchor that the group does not hold gives no place to measure from, so nothing is closed.
  if (anchor < 0) return state
  // Places are those of the whole row, pinned tabs included. In `^a b c* d`, `right` of `b` is
  // everything after place 1, so `c` and `d`.
  const isClosed = (key: string) => {
    const index = keys.indexOf(key)
    return scope === 'others' ? index !== anchor : scope === 'left' ? index < anchor : index > anchor
  }
  // Only ordinary tabs are looked at, which is what spares the pinned ones.
  const gone = group.tabs.filter(isClosed)
  if (gone.length === 0) return state
  const tabs = group.tabs.filter((key) => !gone.includes(key))
  const { activeKey, previewKey, pinned } = group
  const isKept = activeKey !== null && !gone.includes(activeKey)
  // If the shown tab is closed, the last ordinary tab left is shown, else the last pinned one. For
  // a single tab, `leaveKey` chooses its neighbour instead.
  const next = {
    ...group,
    tabs,
    previewKey: previewKey !== null && tabs.includes(previewKey) ? previewKey : null,
    activeKey: isKept ? activeKey : (tabs.at(-1) ?? pinned.at(-1) ?? null),
  }
  return settleClose({ ...withGroup(state, next), closed: recordClosed(state.closed, gone.toReversed()) })
}

function move(state: PaneTabState, action: PaneTabAction & { type: 'move' }): PaneTabState {
  const { key, groupId, index } = action
  const from = findHolder(state, key)
  if (!from) return state
  const wasPinned = from.pinned.includes(key)
  // Without a word from the action, the tab stays pinned or unpinned as it was.
  const isPinned = action.pinned ?? wasPinned
  const list = isPinned ? 'pinned' : 'tabs'

  const isSameGroup = from.id === groupId
  // Within one group the tab is removed before the place is worked out, so `index` counts the tabs
  // without it. This also ends its preview.
  const target = isSameGroup ? without(from, key) : state.groups.find(({ id }) => id === groupId)
  // Clamped to the list: moving `a` to 9 in `a* b c` leaves `b c`, so the place is 2 and the
  // result is `b c a*`. Negative values become 0.
  const place = Math.max(0, Math.min(index, target?.[list].length ?? 0))
  const isInPlace = isSameGroup && isPinned === wasPinned && from[list].indexOf(key) === place
  // Dropping a tab where it stands still shows it and activates its group; only when both are so
  // already does nothing change.
  if (isInPlace && from.activeKey === key && state.activeGroupId === groupId) return state

  const empty: PaneTabGroup = { id: groupId, pinned: [], tabs: [], previewKey: null, activeKey: null }
  const destination = target ?? empty
  const moved = { ...destination, [list]: destination[list].toSpliced(place, 0, key), activeKey: key }
  // `takeOut` touches only the group that the tab leaves, so `moved`, built from the earlier
  // state, still fits. If that was the group's last tab, the group goes.
  const rest = isSameGroup ? state : takeOut(state, from, key)
  // An unknown group id makes a new group at the right end.
  const next = target ? withGroup(rest, moved) : { ...rest, groups: [...rest.groups, moved] }
  return { ...next, activeGroupId: groupId }
}

function moveWithin(state: PaneTabState, action: PaneTabAction & { type: 'moveWithin' }): PaneTabState {
  const { groupId, key, direction } = action
  const group = state.groups.find(({ id }) => id === groupId)
  // A tab steps only within its own list, so it cannot cross between pinned and ordinary ones.
  const list = group?.pinned.includes(key) ? 'pinned' : 'tabs'
  const keys = group?.[list] ?? []
  const index = keys.indexOf(key)
  const other = index + (direction === 'left' ? -1 : 1)
  const neighbour = keys[other]
  // At either end there is no neighbour, and nothing moves.
  if (!group || index < 0 || neighbour === undefined) return state
  // Two writes swap the pair: in `b c`, a step to the right turns `b` at 0 into `c c` and then `c
  // b`. What is shown stays the same.
  return withGroup(state, { ...group, [list]: keys.with(index, neighbour).with(other, key) })
}

function activate(state: PaneTabState, key: string): PaneTabState {
  const group = findHolder(state, key)
  if (!group) return state
  // Both halves keep identity, so showing the tab already in view answers the same state.
  return activateGroup(group.activeKey === key ? state : withGroup(state, { ...group, activeKey: key }), group.id)
}

/**
 * An unknown id is ignored, so the active group cannot point at one that does not exist.
 */
const activateGroup = (state: PaneTabState, groupId: string): PaneTabState =>
  state.activeGroupId === groupId || !state.groups.some(({ id }) => id === groupId)
    ? state
    : { ...state, activeGroupId: groupId }

/**
 * `indexFrom` gets the current place, or -1 if nothing is shown, and the number of tabs. Empty
 * groups are left out first, so `cycle` never divides by zero.
 */
function activateAt(state: PaneTabState, indexFrom: (at: number, count: number) => number): PaneTabState {
  const group = activeGroupOf(state)
  if (!group || isEmpty(group)) return state
  const keys = keysOf(group)
  const key = keys[indexFrom(keys.indexOf(group.activeKey ?? ''), keys.length)]
  return key === undefined ? state : activate(state, key)
}

function reopenClosed(state: PaneTabState): PaneTabState {
  // Skips keys that have been opened again by other means.
  const key = state.closed.findLast((each) => !findHolder(state, each))
  if (key === undefined) return state
  // Cuts the list from the reopened key on. Entries after it were skipped because they are open,
  // so they need no record any more.
  const closed = state.closed.slice(0, state.closed.lastIndexOf(key))
  return open({ ...state, closed }, { type: 'open', key, mode: 'permanent', newGroupId: firstGroupId })
}

function prune(state: PaneTabState, validKeys: ReadonlySet<string>): PaneTabState {
  const isValid = (key: string) => validKeys.has(key)
  // Keeps the array when nothing is dropped; the check for an unchanged state below relies on
  // that.
  const closed = state.closed.every(isValid) ? state.closed : state.closed.filter(isValid)
  const groups = state.groups.flatMap((group) => {
    const [pinned, tabs] = [group.pinned.filter(isValid), group.tabs.filter(isValid)]
    const left = pinned.length + tabs.length
    // An emptied group goes if there were others, while a single one stays. If all of them empty,
    // the first is restored further down.
    if (left === 0 && state.groups.length > 1) return []
    // Equal counts mean that nothing was filtered out, and the same object tells the comparison
    // below so.
    if (left === group.pinned.length + group.tabs.length) return [group]
    const { previewKey, activeKey } = group
    // A shown tab that is gone gives way to the first one left, pinned ones before others: `^a b
    // c*` without `c` shows `a`.
    const isHeld = activeKey !== null && isValid(activeKey)
    return [
      {
        ...group,
        pinned,
        tabs,
        previewKey: previewKey !== null && tabs.includes(previewKey) ? previewKey : null,
        activeKey: isHeld ? activeKey : (pinned[0] ?? tabs[0] ?? null),
      },
    ]
  })
  const isUnchanged = groups.length === state.groups.length && groups.every((group, at) => group === state.groups[at])
  // Only the record of closed tabs differs, so `groups` and `cleared` stay as they were.
  if (isUnchanged) return closed === state.closed ? state : { ...state, closed }
  const [first] = state.groups
  // With no group left, the first one comes back empty under its old id.
  const kept =
    groups.length > 0 || !first ? groups : [{ ...first, pinned: [], tabs: [], previewKey: null, activeKey: null }]
  const isActiveKept = kept.some(({ id }) => id === state.activeGroupId)
  // `cleared` is dropped, as tabs that vanish by pruning were not closed by the person.
  return {
    ...uncleared(state),
    groups: kept,
    closed,
    activeGroupId: isActiveKept ? state.activeGroupId : (kept[0]?.id ?? null),
  }
}

/**
 * All or nothing: one entry of another type gives an empty list.
 */
const textsOf = (value: unknown): string[] =>
  Array.isArray(value) && value.every((each) => typeof each === 'string') ? value : []

/** Nothing for a value that is no group. */
export function readStoredPaneGroup(stored: unknown): PaneTabGroup | undefined {
  const record = recordOf(stored)
  if (typeof record?.id !== 'string') return undefined
  // Broken lists become empty ones instead of rejecting the group. The two keys are then checked
  // against what is left, so neither can name a tab that is not there.
  const [pinned, tabs] = [textsOf(record.pinned), textsOf(record.tabs)]
  const [previewKey, activeKey] = [textOf(record.previewKey), textOf(record.activeKey)]
  return {
    id: record.id,
    pinned,
    tabs,
    previewKey: previewKey !== undefined && tabs.includes(previewKey) ? previewKey : null,
    activeKey: activeKey !== undefined && [...pinned, ...tabs].includes(activeKey) ? activeKey : null,
  }
}
