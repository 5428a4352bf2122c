/*
 * Turns unchecked metadata answers into typed names, states and categories, or throws when their
 * shape is wrong. The metadata caches call these validators while loading, so a throw becomes a
 * failure kept for a short while, not a cached value. Where states lack categories, the mappings
 * built here supply them by work item type and then state name.
 */
import { isRecord, recordOf } from '#common/json/read.ts'
import { isNonBlankText } from '#common/providers/write-checks.ts'
import { type AzureStateCategory, type AzureWorkItemState, isAzureStateCategory } from '../model/state-categories.ts'

/** State categories by work item type, then by state. */
export type WorkflowCategoryMappings = Map<string, Map<string, AzureStateCategory>>

/**
 * Names that differ only in case stay separate. An empty list passes as an empty result, whereas
 * an empty list of states is an error.
 */
export function validateWorkItemTypes(answer: unknown): string[] {
  const types = recordOf(answer)?.value
  if (!Array.isArray(types)) throw new Error('Azure DevOps returned no work item types')
  const names = types.map((type) => recordOf(type)?.name)
  if (!names.every(isNonBlankText)) throw new Error('Azure DevOps returned an invalid work item type')
  return [...new Set(names)]
}

export function validateWorkItemStates(answer: unknown, mayLackCategory: boolean): AzureWorkItemState[] {
  const states = recordOf(answer)?.value
  if (!Array.isArray(states) || states.length === 0) throw new Error('Azure DevOps returned no work item states')
  const invalid = () => new Error('Azure DevOps returned an invalid work item state')
  const categories = new Map<string, AzureStateCategory | undefined>()
  return states.map((state) => {
    const name = recordOf(state)?.name
    // A null category counts as missing, so it passes only where the caller can look up mappings
    // instead.
    const category = recordOf(state)?.category ?? undefined
    if (!isNonBlankText(name)) throw invalid()
    if (category !== undefined && !isAzureStateCategory(category)) throw invalid()
    if (category === undefined && !mayLackCategory) throw invalid()
    // The `has` check matters because undefined is a stored value too: a name seen first without a
    // category and then as `Proposed` is a conflict. Repeats that agree stay in the result.
    if (categories.has(name) && categories.get(name) !== category) throw invalid()
    categories.set(name, category)
    return { name, category }
  })
}

export function validateWorkflowCategoryMappings(answer: unknown): WorkflowCategoryMappings {
  const entries = recordOf(answer)?.workItemTypeMappedStates
  if (!Array.isArray(entries)) throw new Error('Azure DevOps returned no workflow category mappings')
  const invalid = () => new Error('Azure DevOps returned invalid workflow category mappings')
  const mappings: WorkflowCategoryMappings = new Map()
  for (const entry of entries.map(recordOf)) {
    if (!isNonBlankText(entry?.workItemTypeName) || !isRecord(entry.states)) throw invalid()
    // Entries that repeat a type add to one map instead of replacing it.
    const categories = mappings.get(entry.workItemTypeName) ?? new Map<string, AzureStateCategory>()
    mappings.set(entry.workItemTypeName, categories)
    for (const [state, category] of Object.entries(entry.states)) {
      if (!isNonBlankText(state) || !isAzureStateCategory(category)) throw invalid()
      // A state not seen before falls back to its own category and passes; a repeat under the same
      // type must agree.
      if ((categories.get(state) ?? category) !== category) throw invalid()
      categories.set(state, category)
    }
  }
  return mappings
}
