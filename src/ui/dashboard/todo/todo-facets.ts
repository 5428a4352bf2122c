/*
 * Builds the groups of filters that the to-do list offers, with their options, counts and labels,
 * and decides whether a set of filters rules a provider out. Some facets mean the same for every
 * item and are offered once; the others belong to one provider and are offered again for each
 * connected provider that has items or is named by a selected filter. Counting is left to a shared
 * helper that takes groups of items. The filters travel as tokens, which are read back into facet,
 * value, scope and exclusion where they are needed.
 */
import { hasIssues, isGitHostProvider, providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { readToken, scopedKey, type FilterToken } from '#common/task-query/tokens.ts'
import { noValue, todoFields } from '#common/task-query/vocabulary.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { segmentAttributes, type FilterGroup, type FilterOption } from '../filters/facet-groups.ts'
import { dashboardFacetValues } from '../items/item-filter.ts'
import { itemSectionLabel, looseKeys } from '../items/item-sections.ts'
import { foldSyncedCopies } from '../items/provider-items.ts'
import { isProviderItem, type TodoItem } from '../items/todo-item.ts'
import { facetValueCounts } from '../model/search/facet-options.ts'
import type { TodoScope } from './todo-scope.ts'

/**
 * The order here is the order in which the groups are offered.
 */
const fixedFacets = [
  'attention',
  'reviewRequest',
  'role',
  'type',
  'linked',
  'status',
  'priority',
  'age',
  'provider',
] as const
/**
 * Values of these are told apart by provider: their group keys carry the provider's id, so the
 * same label at two providers makes two filters.
 */
const scopedFacets = [
  'repo',
  'assignee',
  'author',
  'reviewer',
  'issueType',
  'label',
  'milestone',
  'project',
  'iteration',
] as const

const linkedLabels: Partial<Record<string, PlainMessageKey>> = {
  current: 'dashboard.filter.linked.current',
  archived: 'dashboard.filter.linked.archived',
  none: 'dashboard.filter.linked.none',
}

function valueLabel(t: Translator, facet: (typeof fixedFacets)[number], value: string): string {
  switch (facet) {
    case 'reviewRequest':
      return t('dashboard.filter.reviewRequest.mine')
    case 'linked':
      return linkedLabels[value] ? t(linkedLabels[value]) : value
    case 'type':
      // Loose conversations go by another key among the section labels than the value `session`
      // that the filter uses, so it is translated first.
      return itemSectionLabel(t, 'type', value === 'session' ? looseKeys.session : value)
    default:
      return itemSectionLabel(t, facet, value)
  }
}

/** What only one provider's items have, or mean in a way of their own. */
function scopedFacetGroups(
  t: Translator,
  scope: ProviderId,
  counts: Partial<Record<string, readonly FilterOption[]>>,
): FilterGroup[] {
  // Each facet gives a group, also when no item has a value for it; its options are then empty.
  return scopedFacets.map((facet) => {
    const label = t(`dashboard.filter.${facet}`)
    const field = todoFields.get(facet)
    // Lower-cased by the rules of the shown language, as the name is put into a longer phrase.
    const name = label.toLocaleLowerCase(t.locale)
    return {
      key: scopedKey(facet, scope),
      label,
      section: providerNames[scope],
      excludable: true,
      options: counts[facet] ?? [],
      ...(field && {
        // Turns the reserved values for having none or some of the field into words. The missing
        // milestone is asked for first because it has a text of its own; whatever is not reserved
        // is shown as it is.
        labelOf(value: string) {
          if (value === noValue.milestone) return t('dashboard.group.noMilestone')
          if (value === field.none) return t('dashboard.search.noFacet', { name })
          return value === field.some ? t('dashboard.search.hasFacet', { name }) : value
        },
      }),
    }
  })
}

/** The connected providers come first in their order, also those without an item; each with what keeps its items away. */
function orderProviderOptions(
  t: Translator,
  options: readonly FilterOption[],
  { connected, warnings }: Pick<TodoFacetSource, 'connected' | 'warnings'>,
): FilterOption[] {
  // Leaves out connected providers that serve neither pull requests nor issues, as the list could
  // never show an item of theirs.
  const served = connected.filter(({ id }) => isGitHostProvider(id) || hasIssues(id)).map(({ id }) => id)
  // With A and B connected and options for C and A, the result is A, B with a count of 0, then C.
  // The last part keeps providers that still have items but are no longer among the connected
  // ones.
  const ordered = [
    ...served.map(
      (value) =>
        options.find((option) => option.value === value) ?? {
          value,
          label: itemSectionLabel(t, 'provider', value),
          count: 0,
        },
    ),
    ...options.filter(({ value }) => !served.some((id) => id === value)),
  ]
  return ordered.map((option) => {
    const warning = warnings.get(option.value)
    return warning ? { ...option, warning } : option
  })
}

interface TodoFacetSource {
  now: number
  scope: TodoScope['scope']
  connected: readonly Pick<ProviderSummary, 'id'>[]
  /** The warnings of the providers. */
  warnings: ReadonlyMap<string, FilterOption['warning']>
  /**
   * Needed so that a filter in use keeps its group even when its provider has no items in the
   * list.
   */
  selected: readonly FilterToken[]
}

/** What the items of a to-do list can be filtered by. */
export function todoFacetGroups(
  t: Translator,
  items: readonly TodoItem[],
  { now, scope, connected, warnings, selected }: TodoFacetSource,
): FilterGroup[] {
  // Synced copies are folded into one group before counting, so that they don't count as separate
  // items.
  const counts = facetValueCounts(foldSyncedCopies(items, new Set()), fixedFacets, (item, facet) =>
    dashboardFacetValues(item, facet, now),
  )
  // Whatever is in a list of the person's own items concerns them.
  const offered = { ...counts, role: counts.role.filter(({ value }) => scope !== 'related' || value !== noValue.role) }
  const fixed = fixedFacets.map((key) => ({
    key,
    label: t(`dashboard.filter.${key}`),
    options: key === 'provider' ? orderProviderOptions(t, offered.provider, { connected, warnings }) : offered[key],
    labelOf: (value: string) => valueLabel(t, key, value),
    ...segmentAttributes('todo', key),
  }))
  // Loose conversations come from no provider and are left out of the groups below.
  const byProvider = Map.groupBy(items.filter(isProviderItem), ({ provider }) => provider)
  // The part of a token's scope before the first slash is the provider: `x/y` gives `x`.
  // Unreadable tokens and those without a scope add nothing.
  const named = selected.flatMap((token) => readToken(token)?.scope?.split('/', 1)[0] ?? [])
  const scopes = connected.map(({ id }) => id).filter((id) => byProvider.has(id) || named.includes(id))
  const scoped = scopes.flatMap((id) => {
    // Each item is a group of its own here, since these counts are about one provider's own values
    // and copies elsewhere don't matter.
    const own = (byProvider.get(id) ?? []).map((item) => [item])
    return scopedFacetGroups(
      t,
      id,
      facetValueCounts(own, scopedFacets, (item, facet) => dashboardFacetValues(item, facet, now)),
    )
  })
  return [...fixed, ...scoped]
}

/** Whether the filters leave no item of a provider over, so that its failures don't matter. */
export function isProviderFilteredOut(filters: readonly FilterToken[], providerId: ProviderId): boolean {
  const read = filters.flatMap((token) => readToken(token) ?? [])
  // Wanted and excluded values of a facet are read apart, because an excluded one removes a
  // provider while a wanted one removes all the others.
  const valuesOf = (facet: string, exclude: boolean) =>
    read.filter((token) => token.facet === facet && token.exclude === exclude).map(({ value }) => value)
  if (valuesOf('provider', true).includes(providerId)) return true
  const wanted = valuesOf('provider', false)
  if (wanted.length > 0 && !wanted.includes(providerId)) return true
  // A wanted filter of one provider's own facet can match just that provider's items. Excluded
  // ones are passed over, as they leave other providers' items in place.
  const scopes = read.filter(({ exclude }) => !exclude).flatMap(({ scope }) => scope?.split('/', 1)[0] ?? [])
  if (scopes.length > 0 && !scopes.includes(providerId)) return true
  const types = valuesOf('type', false)
  // Starts from both kinds, or from the wanted ones if there are some, and takes the excluded
  // away. With `issue` alone wanted, a provider without issues is filtered out. With just
  // `session` wanted no kind is left, and every provider is.
  const kinds = (['pr', 'issue'] as const)
    .filter((kind) => types.length === 0 || types.includes(kind))
    .filter((kind) => !valuesOf('type', true).includes(kind))
  return !kinds.some((kind) => (kind === 'pr' ? isGitHostProvider(providerId) : hasIssues(providerId)))
}
