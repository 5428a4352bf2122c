/*
 * Finds what can be chosen as a filter by asking for the turns of the period, broken down once for
 * each dimension. Adapters, models and repositories give one option for each group with a key.
 * Tasks arrive split by repository and are merged into one option each.
 */
import type { MetricGroup } from '#common/insights/metrics.ts'
import type { InsightsCard } from '#common/insights/query-request.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentNames } from '#ui/agents/agent-names.ts'
import { filterDimensions, type FilterDimension } from './data/filter-tokens.ts'
import { useMetricCards } from './data/metric-cards.ts'
import { modelDisplayName } from './data/model-name.ts'
import type { InsightsPeriodChoice } from './data/use-insights-period.ts'

interface FilterOption {
  value: string
  label: string
}

/**
 * Tasks are broken down by repository too, so that the label can name it. A task that worked in
 * two repositories comes as two groups.
 */
const breakdowns: Record<FilterDimension, InsightsCard> = {
  adapter: { id: 'turns', groupBy: ['adapter'] },
  model: { id: 'turns', groupBy: ['model'] },
  repo: { id: 'turns', groupBy: ['repo'] },
  task: { id: 'turns', groupBy: ['task', 'repo'] },
}

/** What there is to choose in the period, whatever else is chosen. */
export function useFilterOptions({ range }: InsightsPeriodChoice['query']): Record<FilterDimension, FilterOption[]> {
  const t = useTranslation()
  const nameOf = useAgentNames()
  // Answers are matched to dimensions by place: the requests and `groupsOf` must both follow the
  // order of `filterDimensions`.
  const results = useMetricCards(
    filterDimensions.map((dimension) => breakdowns[dimension]),
    { range },
  )
  // Without a result there are no groups, and so no options.
  const groupsOf = (dimension: FilterDimension) => results[filterDimensions.indexOf(dimension)]?.result?.groups ?? []
  const options = (dimension: FilterDimension, name: (group: MetricGroup) => string) =>
    groupsOf(dimension).flatMap((group) => (group.key ? [{ value: group.key, label: name(group) }] : []))
  return {
    adapter: options('adapter', ({ key }) => nameOf(key)),
    model: options('model', ({ key }) => modelDisplayName(key)),
    repo: options('repo', ({ key, label }) => label ?? key),
    task: taskFilterOptionsFromUsage(groupsOf('task'), new Map(), t),
  }
}

type UsageBreakdown = readonly Pick<MetricGroup, 'key' | 'value' | 'parts'>[]

/** One option for each task: those that are still there first, then those with most turns. */
export function taskFilterOptionsFromUsage(
  entries: UsageBreakdown | undefined,
  repoLabels: ReadonlyMap<string, string>,
  t: Translator,
): FilterOption[] {
  const options = new Map<string, FilterOption & { deleted: boolean; turns: number }>()
  for (const { key, value, parts = [] } of entries ?? []) {
    // The group in the pattern keeps the rest whole: `a|b|c` gives `a` and `b|c`. Without `|` the
    // whole key is the task and the repository stays empty.
    const [taskId = '', repoKey = ''] = key.split(/\|(.*)/s)
    const task = parts.find(({ dim }) => dim === 'task')
    // The label is built from the task part, so a group without one can't become an option.
    if (taskId === '' || !task) continue
    const known = options.get(taskId)
    // The first group of a task fixes its label and whether it is deleted; later ones only add
    // turns. Groups of 9 and 3 turns make one option with 12.
    if (known) {
      known.turns += value ?? 0
      continue
    }
    const deleted = task.deleted ?? false
    const repo = repoLabels.get(repoKey) ?? parts.find(({ dim }) => dim === 'repo')?.label
    const label = [task.label, repo, deleted && t('dashboard.insights.filter.deletedTag')].filter(Boolean).join(' · ')
    options.set(taskId, { value: taskId, label, deleted, turns: value ?? 0 })
  }
  // False turns into 0 and true into 1, which puts deleted tasks last. Both sorting fields are
  // then taken off.
  return [...options.values()]
    .toSorted((a, b) => Number(a.deleted) - Number(b.deleted) || b.turns - a.turns)
    .map(({ value, label }) => ({ value, label }))
}
