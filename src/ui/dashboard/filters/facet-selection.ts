import type { TaskQueryContext } from '#common/task-query/context.ts'
import { renderFilterTokens } from '#common/task-query/render.ts'
import { isExclusion, readToken, type FilterToken } from '#common/task-query/tokens.ts'
import { fullGroupLabel, optionLabel, optionToken, type FilterGroup, type FilterOption } from './facet-groups.ts'

const plain = (token: FilterToken) => token.replace(/^!/, '')

/** The group with an option for each of its conditions that are set, also for what it doesn't offer. */
export function withSelectedOptions(group: FilterGroup, selected: readonly FilterToken[]): FilterGroup {
  const known = new Set(group.options.map((option) => optionToken(group, option)))
  const added = [...new Set(selected.map(plain))].flatMap((token): FilterOption[] => {
    const read = readToken(token)
    if (read?.groupKey !== group.key || known.has(token)) return []
    // What was typed in part stands for more than one value.
    return [read.mode === 'exact' ? { value: read.value } : { value: read.value, token, label: `${read.value}…` }]
  })
  return added.length > 0 ? { ...group, options: [...group.options, ...added] } : group
}

export interface SelectedFacet {
  facet: string
  value: string
  excluded: boolean
  token: FilterToken
}

/** All that is filtered by, with the names that people know it by: what is wanted before what isn't. */
export function listFacetSelection(
  groups: readonly FilterGroup[],
  selected: readonly FilterToken[],
  context: TaskQueryContext,
): SelectedFacet[] {
  const chosen = new Set(selected)
  const named = groups.flatMap((given) => {
    const group = withSelectedOptions(given, selected)
    return [false, true].flatMap((excluded) =>
      group.options.flatMap((option) => {
        const token = (excluded ? '!' : '') + optionToken(group, option)
        return chosen.has(token)
          ? [{ facet: fullGroupLabel(group), value: optionLabel(group, option), excluded, token }]
          : []
      }),
    )
  })
  const isNamed = new Set(named.map(({ token }) => token))
  const others = selected.flatMap((token) => {
    const [value] = isNamed.has(token) ? [] : (renderFilterTokens([token], context, false) ?? [])
    return value ? [{ facet: '', value, excluded: isExclusion(token), token }] : []
  })
  return [...named, ...others]
}

const mostNamed = 2

export interface SelectionSummary {
  label: string
  moreIncluded: number
  moreExcluded: number
}

/** What one facet is set to, in the room of a menu's row. Nothing when it isn't. */
export function summarizeFacetSelection(
  group: FilterGroup,
  selected: readonly FilterToken[],
  context: TaskQueryContext,
  excludedLabel: (value: string) => string,
): SelectionSummary | undefined {
  const ofGroup = selected.filter((token) => readToken(token)?.groupKey === group.key)
  const entries = listFacetSelection([group], ofGroup, context)
  if (entries.length === 0) return undefined
  const more = entries.slice(mostNamed)
  return {
    label: entries
      .slice(0, mostNamed)
      .map(({ value, excluded }) => (excluded ? excludedLabel(value) : value))
      .join(', '),
    moreIncluded: more.filter(({ excluded }) => !excluded).length,
    moreExcluded: more.filter(({ excluded }) => excluded).length,
  }
}

/** Sets one condition, or takes it back. Its opposite goes. */
export function toggleFilter(selected: readonly FilterToken[], token: FilterToken): FilterToken[] {
  const others = selected.filter((each) => plain(each) !== plain(token))
  return selected.includes(token) ? others : [...others, token]
}
