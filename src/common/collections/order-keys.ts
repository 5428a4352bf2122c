/**
 * Lists that people put in order. Each member has a key, a text; sorting the keys by their code units gives the order.
 * Between any two keys there is always another, so moving a member writes no other member's key.
 */
import type { OrderAnchor } from '#common/tasks/organising.ts'

/** One ordered list. */
export interface OrderedList {
  keyOf(id: string): string | undefined
  /** The nearest key on either side of `key`, passing over the members `skipped`. */
  keyBelow(key: string, skipped: ReadonlySet<string>): string | undefined
  keyAbove(key: string, skipped: ReadonlySet<string>): string | undefined
  /** The entries in their order. */
  entries(): { id: string; key: string }[]
  setKey(id: string, key: string): void
}

/** Puts a group of members next to another member, in the group's order. Answers the keys that must be written. */
export function moveNextTo(list: OrderedList, group: string[], anchor: OrderAnchor): Map<string, string> {
  const isAfter = 'after' in anchor
  const anchorId = isAfter ? anchor.after : anchor.before
  const anchorKey = list.keyOf(anchorId)
  const keys = group.map((id) => list.keyOf(id))
  if (group.length === 0 || group.includes(anchorId) || anchorKey === undefined || keys.includes(undefined)) {
    return new Map()
  }

  const members = new Set(group)
  const low = isAfter ? anchorKey : list.keyBelow(anchorKey, members)
  const high = isAfter ? list.keyAbove(anchorKey, members) : anchorKey
  if (isRising([low, ...(keys as string[]), high].filter((key) => key !== undefined))) return new Map()

  const wanted = orderKeysBetween(low, high, group.length)
  return new Map(group.map((id, index) => [id, wanted[index]!] as const).filter(([id, key]) => list.keyOf(id) !== key))
}

/**
 * Puts the given ids first and every other member after them, in its present order. The keys that the list has go to
 * the new places; `extraKeys` are written after them. Answers the members whose key is another one now.
 */
export function putFirst(
  list: OrderedList,
  first: string[],
  extraKeys: ReadonlyMap<string, string> = new Map(),
): Record<string, string> {
  const before = new Map(list.entries().map(({ id, key }) => [id, key]))
  const present = first.filter((id) => before.has(id))
  const order = [...new Set([...present, ...before.keys()])]
  const places = [...before.values()]
  const after = new Map(order.map((id, index) => [id, places[index]!]))
  for (const [id, key] of extraKeys) after.set(id, key)

  const changed = [...after].filter(([id, key]) => before.get(id) !== key)
  for (const [id, key] of changed) list.setKey(id, key)
  return Object.fromEntries(changed)
}

/**
 * Keys for those of the given ids that the list doesn't have. Each goes behind the one that it follows among them, or before
 * the first one that has a place. All others stay where they are.
 */
export function placeAmong(list: OrderedList, ids: readonly string[]): Map<string, string> {
  const present = list.entries()
  const keys = new Map(present.map(({ id, key }) => [id, key]))
  const first = ids.find((id) => keys.has(id)) ?? present[0]?.id
  const ahead: string[] = []
  const behind = new Map<string, string[]>()
  let group = ahead
  for (const id of ids) {
    if (keys.has(id)) behind.set(id, (group = []))
    else group.push(id)
  }

  const placed = new Map<string, string>()
  const place = (among: readonly string[], low: string | undefined, high: string | undefined) => {
    for (const [index, key] of orderKeysBetween(low, high, among.length).entries()) placed.set(among[index]!, key)
  }
  let [low, waiting]: [string | undefined, string[]] = [undefined, []]
  for (const { id, key } of present) {
    place(id === first ? [...waiting, ...ahead] : waiting, low, key)
    low = key
    waiting = behind.get(id) ?? []
  }
  place(present.length === 0 ? ahead : waiting, low, undefined)
  return placed
}

/** Rising keys strictly between two others; without a bound that side is open. */
export function orderKeysBetween(low: string | undefined, high: string | undefined, count: number): string[] {
  if (count === 0) return []
  const middle = keyBetween(low ?? '', high)
  const below = Math.floor((count - 1) / 2)
  return [...orderKeysBetween(low, middle, below), middle, ...orderKeysBetween(middle, high, count - 1 - below)]
}

const digits = '0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'

/**
 * Keys are fractions, digit by digit. None ends in the lowest digit: between `A` and `A0` there would be nothing.
 */
function keyBetween(low: string, high: string | undefined): string {
  const lowDigit = low === '' ? 0 : digits.indexOf(low[0]!)
  const highDigit = high === undefined ? digits.length : digits.indexOf(high[0]!)
  if (lowDigit === highDigit) return digits[lowDigit]! + keyBetween(low.slice(1), high!.slice(1))
  // At an open end the next digit is enough: lists grow there, and their keys must not.
  const middle = high === undefined && low !== '' ? lowDigit + 1 : Math.floor((lowDigit + highDigit) / 2)
  if (middle > lowDigit && middle < digits.length) return digits[middle]!
  return digits[lowDigit]! + keyBetween(low.slice(1), undefined)
}

function isRising(keys: string[]): boolean {
  return keys.every((key, index) => index === 0 || keys[index - 1]! < key)
}
