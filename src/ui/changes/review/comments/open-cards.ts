import { useSyncExternalStore } from 'react'
import { createPageValue } from '#ui/foundation/page-value.ts'

/** Which comments the person has opened or closed themselves. */
const cards = createPageValue<ReadonlyMap<string, boolean>>(new Map())

export const setCardOpen = (id: string, open: boolean): void => cards.set(new Map(cards.read()).set(id, open))

export const useCardOpen = (id: string): boolean | undefined =>
  useSyncExternalStore(cards.subscribe, () => cards.read().get(id))
