/*
 * Turns the text an agent passes as a filter into one id, or refuses with a message that says what
 * to pass instead. A listed id wins over a name, a name over an alias, and an unlisted UUID is
 * accepted last.
 */
import { deletedSuffix } from '../ports/insights-names.ts'
import { badArgument } from '../server/refusals.ts'

export interface DimensionValue {
  id: string
  name: string
}

const uuid = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

/** The id that an agent means when it passes a name, an id, a typed id or an alias. */
export function resolveFilterValue(
  dim: string,
  text: string,
  values: readonly DimensionValue[],
  findAlias: (text: string) => string | undefined,
): string {
  const isListed = (id: string) => values.some((value) => value.id === id)
  if (text === '' || isListed(text)) return text
  const wanted = text.toLowerCase()
  const called = (name: string) => values.filter((value) => value.name.toLowerCase() === name)
  // The suffix is tried only when no plain name matches, so a deleted entity never makes a current
  // name ambiguous.
  const named = called(wanted).length > 0 ? called(wanted) : called(wanted + deletedSuffix)
  if (named.length === 1) return named[0]!.id
  if (named.length > 1) {
    const listed = named.map(({ id, name }) => `${name} (${id})`).join(', ')
    throw badArgument(
      `${named.length} ${dim}s are named "${text}": ${listed}. Pass one of these ids as the ${dim} filter.`,
    )
  }
  const alias = text.startsWith(`${dim}:`) ? text.slice(dim.length + 1) : findAlias(text)
  // Without this check, `repo:` followed by any text would pass as an id.
  if (alias !== undefined && (uuid.test(alias) || isListed(alias))) return alias
  if (uuid.test(text)) return text
  throw badArgument(
    `No ${dim} is named "${text}". Call insights_metric_get with groupBy ["${dim}"] to see the ${dim}s with data and their ids, then pass an id or a name.`,
  )
}
