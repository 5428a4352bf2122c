/** Many sets over few items. A row stores the index of its set. */
export interface SetTable<Item> {
  /** Names the table. One that continues another has the same id, and its indexes stay valid. */
  id: number
  dictionary: Item[]
  /** Bit sets over the dictionary, in base64. */
  sets: string[]
}

let lastTableId = 0

export function createSetInterner<Item>(keyOf: (item: Item) => string, earlier?: SetTable<Item>) {
  const id = earlier?.id ?? ++lastTableId
  const dictionary = [...(earlier?.dictionary ?? [])]
  const itemIndexes = new Map(dictionary.map((item, at) => [keyOf(item), at]))
  const setIndexes = new Map(earlier?.sets.map((set, at) => [set, at]))
  let previous: { indexes: number[]; setIndex: number } | undefined

  function indexOf(item: Item): number {
    const key = keyOf(item)
    if (!itemIndexes.has(key)) itemIndexes.set(key, dictionary.push(item) - 1)
    return itemIndexes.get(key)!
  }

  return {
    intern(items: Iterable<Item> = []): number | undefined {
      const indexes = Array.from(items, indexOf)
      if (indexes.length === 0) return undefined
      // Neighbouring rows mostly have the same set.
      if (previous?.indexes.length === indexes.length && previous.indexes.every((index, at) => index === indexes[at]))
        return previous.setIndex
      const bits = Buffer.alloc((indexes.reduce((a, b) => Math.max(a, b)) >> 3) + 1)
      for (const index of indexes) bits[index >> 3]! |= 1 << (index & 7)
      const set = bits.toString('base64')
      if (!setIndexes.has(set)) setIndexes.set(set, setIndexes.size)
      previous = { indexes, setIndex: setIndexes.get(set)! }
      return previous.setIndex
    },

    build: (): SetTable<Item> | undefined =>
      dictionary.length > 0 ? { id, dictionary: [...dictionary], sets: [...setIndexes.keys()] } : undefined,
  }
}

/** @uncalled */
export function readSet<Item>({ dictionary, sets }: SetTable<Item>, setIndex: number): Item[] {
  const bits = Buffer.from(sets[setIndex] ?? '', 'base64')
  return dictionary.filter((_, index) => (bits[index >> 3] ?? 0) & (1 << (index & 7)))
}
