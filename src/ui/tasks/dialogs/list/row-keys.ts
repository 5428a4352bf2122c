/**
 * Turns key presses into row actions and works out moves and ranges over an ordered list of ids,
 * with no state or DOM of its own.
 */
export type MoveTarget = 'previous' | 'next' | 'first' | 'last'

export type RowKeyAction =
  | { kind: 'move'; to: MoveTarget; extend: boolean }
  | { kind: 'menu' | 'toggle' | 'open' | 'edit' | 'remove' }

const moves: Readonly<Record<string, MoveTarget>> = {
  ArrowUp: 'previous',
  ArrowDown: 'next',
  Home: 'first',
  End: 'last',
}

const actions: Readonly<Record<string, Exclude<RowKeyAction['kind'], 'move'>>> = {
  ' ': 'toggle',
  Enter: 'open',
  F2: 'edit',
  Delete: 'remove',
  Backspace: 'remove',
}

type PressedKey = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey' | 'altKey'>

/** What a key means for the row that has the focus. */
export function resourceRowKeyAction(event: PressedKey): RowKeyAction | undefined {
  const { key, shiftKey } = event
  // Leaves combinations such as Ctrl+A to the caller and the browser.
  if (event.metaKey || event.ctrlKey || event.altKey) return undefined
  if (Object.hasOwn(moves, key)) return { kind: 'move', to: moves[key]!, extend: shiftKey }
  if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) return { kind: 'menu' }
  return !shiftKey && Object.hasOwn(actions, key) ? { kind: actions[key]! } : undefined
}

/**
 * Undefined past an end: index 0 with "previous" reads ids[-1]. An unknown start counts as -1, so
 * "next" gives the first id.
 */
export function moveInList(ids: readonly string[], from: string | undefined, to: MoveTarget): string | undefined {
  const index = from === undefined ? -1 : ids.indexOf(from)
  if (to === 'first') return ids[0]
  if (to === 'last') return ids.at(-1)
  return ids[to === 'next' ? index + 1 : index - 1]
}

/**
 * Both ends are included, in either order: d and b in a, b, c, d give b, c, d. If one id is
 * missing, the range starts at the top.
 */
export function rangeBetween(ids: readonly string[], one: string, other: string): string[] {
  const [start = 0, end = 0] = [ids.indexOf(one), ids.indexOf(other)].toSorted((a, b) => a - b)
  return ids.slice(Math.max(0, start), end + 1)
}
