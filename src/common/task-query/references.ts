import { createTypedFilter } from '#common/text/typed-filter.ts'

const referenceForm = /^([#!]?)(\d+|[a-z][a-z\d_]*-\d+)$/i

/** Reads a typed `#12`, `!12`, `12` or `ABC-12`. With its mark it can't be a word. */
export function readReference(query: string): { reference: string; isMarked: boolean } | null {
  const [, mark, reference] = referenceForm.exec(query.trim()) ?? []
  return reference ? { reference: reference.toLowerCase(), isMarked: mark !== '' } : null
}

const filterByReference = createTypedFilter()

/** The items with a reference that begins with the typed one, whole matches first. All references are in lower case. */
export function findByReference<Item>(
  items: readonly Item[],
  reference: string,
  referencesOf: (item: Item) => readonly string[],
): Item[] {
  const begun = filterByReference(items, reference, (item) =>
    referencesOf(item).some((known) => known.startsWith(reference)),
  )
  const { whole = [], others = [] } = Object.groupBy(begun, (item) =>
    referencesOf(item).includes(reference) ? 'whole' : 'others',
  )
  return [...whole, ...others]
}
