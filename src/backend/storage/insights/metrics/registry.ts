/*
 * Turns each measure into a definition that can answer requests, and keeps the definitions by id.
 * createMetricRegistry fills the map once from the measures, and more can be added later. The
 * functions of a definition hand the definition itself to the compute module, along with the
 * database and request of the call. get returns the whole definition, while list returns only what
 * describes it.
 */
import {
  timeDimensions,
  type MetricAnswer,
  type MetricDescriptor,
  type MetricRequest,
  type PreviousPeriod,
} from '#common/insights/metrics.ts'
import type { InsightsDatabase } from '../database/insights-database.ts'
import { computeMetricAnswer, computePreviousPeriod, findCurrencies, type ComputeContext } from './compute.ts'
import { measures, type Measure } from './measures.ts'

export interface MetricDefinition extends MetricDescriptor {
  measure: Measure
  /** Answers a request without the comparison that it may ask for. */
  compute: (database: InsightsDatabase, request: MetricRequest) => MetricAnswer
  previous: (database: InsightsDatabase, request: MetricRequest) => PreviousPeriod
  /** The currencies in which amounts of the range are, for metrics of money. */
  currencies?: (database: InsightsDatabase, request: MetricRequest) => string[]
}

export interface MetricRegistry {
  /** Adds a metric, or replaces the one with the same id. */
  add(definition: MetricDefinition): void
  get(id: string): MetricDefinition | undefined
  /** The metrics in the order in which they were added. */
  list(): MetricDescriptor[]
}

export function createMetricRegistry(context: ComputeContext): MetricRegistry {
  const definitions = new Map<string, MetricDefinition>()
  const registry: MetricRegistry = {
    // A replaced metric keeps its former place in list(), because a Map doesn't move a key that it
    // already has.
    add: (definition) => void definitions.set(definition.id, definition),
    get: (id) => definitions.get(id),
    // Fields are left out by name, so a new field of MetricDefinition that is no part of the
    // descriptor must be left out here too, or it ends up in the list.
    list: () =>
      [...definitions.values()].map(
        ({ measure: _measure, compute: _compute, previous: _previous, currencies: _currencies, ...descriptor }) =>
          descriptor,
      ),
  }
  for (const measure of measures) registry.add(defineMetric(measure, context))
  return registry
}

function defineMetric(measure: Measure, context: ComputeContext): MetricDefinition {
  const { id, unit, source, dims = {}, splits, parts, aggregations, distinctOf } = measure
  // A split or parts dimension makes several rows of one. It is also listed in dims, so it can be
  // grouped by, but a filter on it is refused, as with token_kind of tokens.
  const splitOnly = Object.keys({ ...splits, ...parts })
  // The Set drops repeated names and keeps the order: dimensions of the source, the measure's own,
  // splits, then time. Optional fields are absent, not empty, when the measure has none.
  const definition: MetricDefinition = {
    id,
    unit,
    dims: [...new Set([...Object.keys({ ...source.dims, ...dims }), ...splitOnly, ...timeDimensions])],
    ...(splitOnly.length > 0 && { splitOnly }),
    ...(aggregations && { aggregations }),
    ...(distinctOf && { distinctOf: Object.keys(distinctOf) }),
    measure,
    compute: (database, request) => computeMetricAnswer(definition, database, request, context),
    previous: (database, request) => computePreviousPeriod(definition, database, request, context),
  }
  // Other units have no `currencies` at all, so callers must check for it.
  if (unit === 'money') {
    definition.currencies = (database, request) => findCurrencies(definition, database, request)
  }
  return definition
}
