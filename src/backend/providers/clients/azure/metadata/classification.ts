/*
 * Fills in the category of issue states from the states that each work item type defines. Types
 * the caller already knows are skipped, and the rest are read once each, with failures collected
 * rather than thrown. Issues are updated from whatever could be read before the first failure is
 * thrown.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { type AzureWorkItemState, findStateCategory } from '../model/state-categories.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'
import type { AzureProjectScope } from '../rest/work-item-requests.ts'
import type { AzureMetadataReader } from './metadata-reader.ts'

/** States by work item type. A type whose states could not be read has none. */
export type StatesByType = ReadonlyMap<string, readonly AzureWorkItemState[] | undefined>

export interface ProjectReader {
  rest: AzureRestContext
  metadata: AzureMetadataReader
}

export async function readStatesOfTypes(
  { rest, metadata }: ProjectReader,
  scope: AzureProjectScope,
  types: readonly string[],
): Promise<{ statesByType: StatesByType; failures: unknown[] }> {
  // Every type starts out as undefined, so a type whose read fails still has an entry in the map.
  const statesByType = new Map<string, AzureWorkItemState[] | undefined>(types.map((type) => [type, undefined]))
  // Settled outcomes let the other types finish when one read fails.
  const outcomes = await mapSettledWithConcurrency(types, providerConcurrency, async (type) =>
    statesByType.set(type, (await metadata.getTypeStates(rest, scope, type)).states),
  )
  return {
    statesByType,
    failures: outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : [])),
  }
}

/** Sets the category of each issue's state in place. After a failure it sets what it can, and then throws. */
export async function classifyAzureIssueStates(
  reader: ProjectReader,
  scope: AzureProjectScope,
  issues: readonly Pick<ProviderIssueRecord, 'type' | 'state'>[],
  known: StatesByType = new Map(),
): Promise<void> {
  // The set reads a type once even if many issues share it. `has` is used rather than `get`, so a
  // type known to have failed isn't tried again.
  const unknownTypes = new Set(issues.flatMap(({ type, state }) => (type && state && !known.has(type) ? [type] : [])))
  const { statesByType, failures } = await readStatesOfTypes(reader, scope, [...unknownTypes])
  for (const { type, state } of issues) {
    const states = type ? (known.get(type) ?? statesByType.get(type)) : undefined
    // An issue whose states are unknown keeps the category it had.
    if (state && states) state.category = findStateCategory(states, state.name)
  }
  // Thrown after the loop, so with one readable and one failed type the issues of the first are
  // already classified. Only the first failure is reported.
  if (failures.length > 0) throw failures[0]
}
