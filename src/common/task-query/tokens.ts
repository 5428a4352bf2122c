/** One condition, as saved views store it: `[!]FACET[@SCOPE][MODE]:VALUE`, where the mode is `^` (prefix), `=` (name) or nothing. */
export type FilterToken = string

/** A side holds when all its keys do; a group when one of its sides does. */
export type FilterGroup = FilterToken[][]

/** The meaning of one query. */
export interface TaskFilterState {
  filters: FilterToken[]
  anyOf?: FilterGroup[]
  q: string
  searchIn?: SearchSource[]
}

/** Where a search looks, in the order in which the places are written. */
export const searchSources = ['name', 'notes', 'files', 'links', 'chats'] as const
export type SearchSource = (typeof searchSources)[number]

export const orderSources = (words: readonly unknown[]): SearchSource[] =>
  searchSources.filter((source) => words.includes(source))

export type MatchMode = 'exact' | 'prefix' | 'name'

export interface ReadToken {
  facet: string
  /** A provider's id, and behind slashes what narrows it. */
  scope?: string | undefined
  value: string
  mode: MatchMode
  exclude: boolean
  /** Tokens that share it are alternatives. */
  groupKey: string
}

const modeMarks: Record<MatchMode, string> = { exact: '', prefix: '^', name: '=' }

export const scopedKey = (facet: string, scope: string | undefined): string => (scope ? `${facet}@${scope}` : facet)

export const writeToken = ({ facet, scope, value, mode, exclude }: Omit<ReadToken, 'groupKey'>): FilterToken =>
  `${exclude ? '!' : ''}${scopedKey(facet, scope)}${modeMarks[mode]}:${value}`

export function readToken(token: string): ReadToken | undefined {
  const found = /^(!?)([A-Za-z]+)(?:@([^\s:^=]+))?([\^=]?):(.*)$/s.exec(token)
  if (!found) return undefined
  const [, sign, facet = '', scope, mark, value = ''] = found
  const mode = mark === '^' ? 'prefix' : mark === '=' ? 'name' : 'exact'
  return { facet, scope, value, mode, exclude: sign === '!', groupKey: scopedKey(facet, scope) }
}

export const groupKeyOf = (token: FilterToken): string => readToken(token)?.groupKey ?? token
export const isExclusion = (token: FilterToken): boolean => token.startsWith('!')
export const oppositeOf = (token: FilterToken): FilterToken => (isExclusion(token) ? token.slice(1) : `!${token}`)

export const distinct = <Value>(values: Iterable<Value>): Value[] => [...new Set(values)]

const canonicalGroup = (group: FilterGroup): string =>
  JSON.stringify(distinct(group.map((side) => JSON.stringify(distinct(side).sort()))).sort())

/** Equal for groups that differ only in order. */
export const canonicalGroups = (groups: readonly FilterGroup[]): string[] => distinct(groups.map(canonicalGroup)).sort()

/** Folds the groups that say no more than plain filters into those. */
export function mergeFilterGroups(
  given: readonly FilterToken[],
  anyOf: readonly FilterGroup[],
): { filters: FilterToken[]; anyOf: FilterGroup[] } {
  const filters = distinct(given)
  const byForm = new Map<string, FilterGroup>()
  for (const written of anyOf) {
    const sides = written.filter((side) => side.length > 0).map(distinct)
    const tokens = distinct(sides.flat())
    const isOneKey = !tokens.some(isExclusion) && distinct(tokens.map(groupKeyOf)).length === 1
    const group = isOneKey ? [tokens] : sides
    if (sides.length > 0 && !byForm.has(canonicalGroup(group))) byForm.set(canonicalGroup(group), group)
  }

  function fitsFilters(side: readonly FilterToken[]): boolean {
    const plain = filters.filter((token) => !isExclusion(token))
    const keys = new Set(plain.map(groupKeyOf))
    const scopes = new Set(plain.flatMap((token) => readToken(token)?.scope ?? []))
    return side.every((token) => {
      const scope = readToken(token)?.scope
      const isOtherScope = scope !== undefined && scopes.size > 0 && !scopes.has(scope)
      return (
        !isExclusion(token) && !keys.has(groupKeyOf(token)) && !filters.includes(oppositeOf(token)) && !isOtherScope
      )
    })
  }

  const remaining: FilterGroup[] = []
  for (const form of [...byForm.keys()].sort()) {
    const group = byForm.get(form)!
    if (group.length === 1 && fitsFilters(group[0]!)) filters.push(...group[0]!)
    else remaining.push(group)
  }
  return { filters, anyOf: remaining }
}
