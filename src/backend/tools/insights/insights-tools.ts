/*
 * Builds two read-only tools: one lists the metrics, the other reads a single metric and shapes
 * the answer into a header with rows. A read settles the period first, then finds the metric and
 * checks its dimensions, then turns filter texts into ids, and only then asks for the figures.
 * That order matters, because resolving a session filter is itself a query that needs a valid
 * metric and period. Rows are cut to fixed maximums, while the header keeps the full counts so
 * that an agent can tell what it does not see.
 */
import { z } from 'zod'
import { isTimeDimension, type MetricDescriptor, type MetricGroup } from '#common/insights/metrics.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import { maxGroupBy } from '#backend/storage/insights/metrics/metric-request.ts'
import type { NamedKind } from '#backend/storage/insights/recorders/deleted-names.ts'
import type { InsightsNameLookup } from '../ports/insights-names.ts'
import { listAnswer } from '../server/answers.ts'
import { badArgument } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { ToolError } from '../tool-error.ts'
import { currencyFields } from './currency.ts'
import { resolveFilterValue, type DimensionValue } from './filter-values.ts'
import { createPeriods, type Period } from './periods.ts'

export interface InsightsPorts {
  insights: Pick<InsightsService, 'listMetrics' | 'metric'>
  /** The time zone of the person for whom a session works. */
  timeZoneFor: (sessionId: string) => string
  /**
   * Looked up by dimension, as `names[dim](id)`, so it needs a method for each dimension that
   * `isNamedDimension` accepts.
   */
  names: InsightsNameLookup
  /**
   * Serves tasks and repositories here. Sessions come from the metric's own data instead, see
   * `resolveFilter`.
   */
  listEntities: (kind: NamedKind) => DimensionValue[]
  findRepoByAlias: (alias: string) => string | undefined
}

const insightsSeriesRowsMax = 100
const insightsCellRowsMax = 200
const groupLimits = { default: 20, max: 100 }
/**
 * Applies when `until` is given without `hours`.
 */
const defaultHours = 24
const maxHours = 24 * 31

const isNamedDimension = (dim: string) => dim === 'task' || dim === 'repo' || dim === 'session'

const unknownValue = (sentence: string, known: readonly string[]) =>
  badArgument(`${sentence}. Pass one of: ${known.join(', ')}.`)

/**
 * Runs before any query for figures. Filters must be dimensions of the metric too, but they do not
 * count towards `maxGroupBy`.
 */
function checkDimensions({ id, dims }: MetricDescriptor, groupBy: readonly string[], filtered: readonly string[]) {
  if (groupBy.length > maxGroupBy) {
    throw badArgument(`groupBy takes at most ${maxGroupBy} dimensions. Pass fewer, from ${dims.join(', ')}.`)
  }
  // A row has a single `bucket`, so two time dimensions could not be told apart in the answer.
  if (groupBy.filter(isTimeDimension).length > 1) {
    throw badArgument('groupBy takes only one of day, week, month and hour. Pass one of them with other dimensions.')
  }
  const unknown = [...groupBy, ...filtered].find((dim) => !dims.includes(dim))
  if (unknown !== undefined) throw unknownValue(`${id} cannot be split or filtered by '${unknown}'`, dims)
}

/**
 * Largest first, with missing values last. Two missing values subtract to NaN, which is falsy, so
 * they fall through to the order of their keys like any tie.
 */
const byValue = (one: MetricGroup, other: MetricGroup) =>
  (other.value ?? -Infinity) - (one.value ?? -Infinity) || one.key.localeCompare(other.key)

export function createInsightsTools(ports: InsightsPorts): ToolFamily {
  const { insights, timeZoneFor, names, listEntities, findRepoByAlias } = ports

  // Both tools read the metrics through here, so an empty list ends in the same refusal and not in
  // an empty answer.
  function listMetrics(): MetricDescriptor[] {
    const metrics = insights.listMetrics()
    if (metrics.length > 0) return metrics
    throw new ToolError('The insights are off or cannot be opened, so there are no figures. Tell the user.')
  }

  // Gives a readable name for a group, or undefined when it would only repeat the key. The parts
  // of a key are joined by `|` in the order of `parts`, so the index of a part finds its id: in
  // `a|b`, part 1 has the id `b`.
  function labelOf({ key, label, parts }: MetricGroup): string | undefined {
    const named = parts?.map(({ dim, label: part, deleted }, index) => {
      const id = key.split('|')[index]
      // Sessions, and entities marked as deleted, get their name from `names`. An empty id keeps
      // the label of its part, since there is nothing to look up.
      return id && isNamedDimension(dim) && (deleted || dim === 'session') ? names[dim](id).name : part
    })
    const text = parts?.some(({ dim }) => isNamedDimension(dim)) ? named?.join(' · ') : label
    return text && text !== key ? text : undefined
  }

  // Dimensions other than task, repo and session have no names to resolve, so their texts go to
  // the query as they are.
  function resolveFilter(id: string, { start: from, end: to }: Period, dim: string, texts: string[]): string[] {
    if (!isNamedDimension(dim)) return texts
    // Only sessions with data for this metric in this period can be found by name. It is a
    // function so that the extra query runs for a session filter alone.
    const sessionsWithData = () => insights.metric({ id, range: { from, to }, groupBy: [dim] }).groups ?? []
    const values =
      dim === 'session'
        ? sessionsWithData().map(({ key }) => ({ id: key, name: names.session(key).name }))
        : listEntities(dim)
    return texts.map((text) =>
      resolveFilterValue(dim, text, values, dim === 'repo' ? findRepoByAlias : () => undefined),
    )
  }

  const list = defineTool({
    name: 'insights_metric_list',
    description:
      'Lists the metrics of what agents did (time, tokens, cost, tools, pull requests) and their dimensions.',
    readOnly: true,
    inputSchema: {},
    handler() {
      // Time dimensions are left out of each row because the hint names them once for all.
      const rows = listMetrics().map(({ id, unit, dims, aggregations }) => ({
        id,
        unit,
        dims: dims.filter((dim) => !isTimeDimension(dim)).join(' '),
        aggregations: aggregations?.join(' '),
      }))
      return listAnswer({ total: rows.length, hint: 'Each can also be grouped by day, week, month or hour.' }, rows)
    },
  })

  const get = defineTool({
    name: 'insights_metric_get',
    description:
      'Reads one metric of what agents did: its total, split and filtered as you ask. By default over the last 7 full days, without today.',
    readOnly: true,
    inputSchema: {
      metric: z.string().describe('An id from insights_metric_list, such as cost, tokens or agent_ms.'),
      groupBy: z.array(z.string()).default([]).describe('Dimensions to split by, such as ["repo", "day"].'),
      filters: z
        .record(z.string(), z.union([z.string(), z.array(z.string())]))
        .optional()
        .describe('By dimension, the value or values that count; for task, repo and session a name or an id.'),
      aggregation: z.string().optional().describe("One of the metric's aggregations; its first by default."),
      from: z.string().optional().describe('The first local day, YYYY-MM-DD.'),
      to: z.string().optional().describe('The last local day, YYYY-MM-DD. Default: yesterday.'),
      hours: z.int().min(1).max(maxHours).optional().describe('In place of days: this many hours before until.'),
      until: z.string().optional().describe('Where the hours end, YYYY-MM-DD HH:00. Default: now.'),
      limit: z.int().min(1).optional().describe(`Groups to show, largest first (default ${groupLimits.default}).`),
    },
    handler(args, { callerSessionId }) {
      // What remains in `days` is `from` and `to`, the arguments that `periodOfDays` takes.
      const { metric: id, groupBy, filters: given = {}, aggregation, hours, until, limit, ...days } = args
      const timeZone = timeZoneFor(callerSessionId)
      const { formatDay, formatHour, periodOfDays, periodOfHours } = createPeriods(timeZone)
      // Either argument switches to hours. `until` "2026-05-30 16:00" alone covers the 24 hours
      // before it, and `hours` alone ends with the current hour.
      const inHours = hours !== undefined || until !== undefined
      if (inHours && (days.from ?? days.to) !== undefined) throw badArgument('Pass from and to, or hours and until.')
      const period = inHours ? periodOfHours(until, hours ?? defaultHours, Date.now()) : periodOfDays(days, Date.now())
      const metrics = listMetrics()
      const metric = metrics.find((each) => each.id === id)
      if (!metric)
        throw unknownValue(
          `No insights metric is named ${id}`,
          metrics.map((each) => each.id),
        )
      checkDimensions(metric, groupBy, Object.keys(given))
      // A single value becomes a list of one, so that the query gets the same shape for both
      // forms.
      const filters = Object.fromEntries(
        Object.entries(given).map(([dim, value]) => [dim, resolveFilter(id, period, dim, [value].flat())]),
      )

      // `end` is exclusive, so the header formats `end - 1` as the last day: a period that ends as
      // 31 May begins is shown with `to` 2026-05-30.
      const { start, end } = period
      const answer = insights.metric({ id, range: { from: start, to: end }, groupBy, filters, aggregation, timeZone })
      const { groups = [], series = [], cells = [], coverage } = answer
      // A limit of 500 gives 100 groups, and the header then reports `limit: 100`. A limit of 50
      // is kept and goes unmentioned.
      const size = Math.min(limit ?? groupLimits.default, groupLimits.max)
      const shownGroups = groups.toSorted(byValue).slice(0, size)
      // Taken from the end, so the first rows of a long series are the ones dropped.
      const shownSeries = series.slice(-insightsSeriesRowsMax)
      const shownKeys = new Set(shownGroups.map(({ key }) => key))
      // Cells follow the groups shown, since a cell of a hidden group would have no total beside
      // it. Without groups, all cells qualify. The cap comes after this filter, so hidden groups
      // use up none of the 200 rows, and `cellsCut` reports a loss from either step.
      const shownCells = cells.filter(({ key }) => !groups.length || shownKeys.has(key)).slice(-insightsCellRowsMax)
      const ofGroup = (group: MetricGroup) => ({ group: group.key, label: labelOf(group) })
      return listAnswer(
        {
          total: groups.length + series.length + cells.length,
          limit: limit !== undefined && limit > size ? size : undefined,
          metric: id,
          unit: answer.unit,
          aggregation: answer.aggregation,
          ...(inHours
            ? { from: formatHour(start), until: formatHour(end) }
            : { from: formatDay(start), to: formatDay(end - 1) }),
          ...(period.clipped && { clipped: true, askedFrom: formatDay(period.asked) }),
          value: answer.value,
          n: answer.n,
          ...(answer.unit === 'money' && currencyFields(answer.currencies)),
          ...(groups.length > 0 && { groups: groups.length }),
          ...(series.length > 0 && { series: series.length, seriesShown: shownSeries.length }),
          ...(cells.length > 0 && { cells: cells.length, cellsShown: shownCells.length }),
          cellsCut: shownCells.length < cells.length || undefined,
          ...(coverage.partial && { partial: true, notes: coverage.notes }),
        },
        [
          ...shownGroups.map((group) => ({ ...ofGroup(group), value: group.value, n: group.n })),
          ...shownSeries.map(({ bucket, value, n, incomplete }) => ({ bucket, value, n, incomplete })),
          ...shownCells.map((cell) => {
            const { bucket, value, n, incomplete } = cell
            return { bucket, ...ofGroup(cell), value, n, incomplete }
          }),
        ],
      )
    },
  })

  return { tools: [list, get], executors: [] }
}
