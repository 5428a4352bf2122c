/** Who has changed an item. `unknown`: the host names nobody for some of the changes, or doesn't list them. */
export type ChangeAuthor = 'me' | 'others' | 'unknown'

/**
 * Sums up the authors of changes. `authors` has an entry for each change, which is undefined where the host names
 * nobody.
 */
export function toChangeAuthor(authors: readonly (string | undefined)[], me: string | undefined): ChangeAuthor {
  if (authors.some((author) => author !== undefined && author !== me)) return 'others'
  return authors.length > 0 && !authors.includes(undefined) ? 'me' : 'unknown'
}
