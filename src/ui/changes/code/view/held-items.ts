export interface HeldBlend<Item> {
  items: readonly Item[]
  heldCount: number
}

/** Changed items are shown up to the first that isn't ready; that one and those after it stay as they were drawn. */
export function holdBackItems<Item extends { id: string; version?: number }>(
  drawn: readonly Item[],
  next: readonly Item[],
  isReady: (item: Item) => boolean,
): HeldBlend<Item> {
  if (drawn === next) return { items: next, heldCount: 0 }
  const before = new Map(drawn.map((item) => [item.id, item]))
  let heldCount = 0
  const items = next.map((item) => {
    const old = before.get(item.id)
    if (!old || old === item || old.version === item.version) return item
    if (heldCount === 0 && isReady(item)) return item
    heldCount++
    return old
  })
  return { items: heldCount === 0 ? next : items, heldCount }
}
