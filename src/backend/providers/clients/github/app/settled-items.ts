/*
 * Maps the values of settled items so that one failure stays with its item, and names an item as
 * text.
 */
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import type { GitHubItemCoordinate } from '../host/items.ts'

/** Maps settled items. When the mapper fails, only that item does. */
export function mapSettled<Item, Mapped>(
  items: readonly SettledItem<Item>[],
  map: (item: Item, index: number) => Mapped | undefined,
  onFailure?: (error: unknown, index: number) => void,
): SettledItem<Mapped>[] {
  return items.map((item, index) => {
    if (item.status === 'rejected') return item
    try {
      // An item that doesn't exist is fulfilled without a value, so the mapper isn't called for
      // it.
      return { status: 'fulfilled', value: item.value === undefined ? undefined : map(item.value, index) }
    } catch (reason) {
      onFailure?.(reason, index)
      return { status: 'rejected', reason }
    }
  })
}

/**
 * For example `acme/app#12`.
 */
export const describeItem = ({ owner, repo, number }: GitHubItemCoordinate): string => `${owner}/${repo}#${number}`
