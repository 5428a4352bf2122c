import { useState } from 'react'

/** Entries that were there keep their places; one that comes, or comes back, stands at the end. */
export function keepOrder(remembered: readonly string[], ids: readonly string[]): readonly string[] {
  const kept = remembered.filter((id) => ids.includes(id))
  const next = [...kept, ...ids.filter((id) => !kept.includes(id))]
  const isSame = next.length === remembered.length && next.every((id, index) => id === remembered[index])
  return isSame ? remembered : next
}

/** A list that sorts itself anew under somebody's pointer leads to the wrong item. */
export function useStableOrder<Item extends { id: string }>(items: readonly Item[]): Item[] {
  const [remembered, remember] = useState<readonly string[]>([])
  const order = keepOrder(
    remembered,
    items.map(({ id }) => id),
  )
  if (order !== remembered) remember(order)
  return order.flatMap((id) => items.find((item) => item.id === id) ?? [])
}
