/**
 * Filters lists that stay the same while somebody types, and need only look at what the text has left of them so far. So
 * whatever `matches` a text must match each beginning of it, too.
 */
export function createTypedFilter() {
  const last = new WeakMap<readonly unknown[], { text: string; left: readonly unknown[] }>()
  return <Item>(items: readonly Item[], text: string, matches: (item: Item) => boolean): readonly Item[] => {
    const before = last.get(items)
    const left = (before && text.startsWith(before.text) ? (before.left as readonly Item[]) : items).filter(matches)
    last.set(items, { text, left })
    return left
  }
}
