/*
 * Converts what was last looked through into a plain value for storage and back again. Storing
 * turns the start dates into numbers of days, and restoring counts those days back from the new
 * `now`, so a window moves along with time. Restoring takes over only criteria that are named here
 * and have the expected kind of value.
 */
import { finiteNumberOf, recordOf, textOf, textsOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { readRepoScope, readSelectionIdentity, type RepoScope, type SelectionIdentity } from '../scope/repo-scope.ts'
import { daysBefore, windowDaysOf } from './time-window.ts'

interface Windows {
  updatedAfter?: string
  createdAfter?: string
}

/** What somebody looked through last, as it is kept for the next time. */
export interface ExplorerRecord<Criteria> {
  criteria: Criteria
  repoScope: RepoScope
  /**
   * Undefined after restoring if the stored identity belongs to another provider.
   */
  selectionIdentity: SelectionIdentity | undefined
}

/**
 * A criterion comes back only if it is in one of these three lists or is one of the two windows. A
 * new one has to be added here, or it is stored but not restored.
 */
const lists = ['relationships', 'states', 'labels']
const flags = ['draft', 'withoutLinkedPullRequest', 'includeArchived']
const texts = ['state', 'milestone']

/** Days, since a date would mean less and less. What was searched for is not kept. */
export function storeExplorerRecord<Criteria extends Windows & { text?: string }>(
  { criteria, repoScope, selectionIdentity }: ExplorerRecord<Criteria>,
  now: number,
): unknown {
  // A window of 30 days begins at midnight UTC, up to a day more than 30 days ago. `windowDaysOf`
  // rounds down, so 30 is what gets stored.
  const { updatedAfter, createdAfter, text: _text, ...others } = criteria
  return {
    criteria: {
      ...others,
      updatedWithinDays: windowDaysOf(updatedAfter, now),
      createdWithinDays: windowDaysOf(createdAfter, now),
    },
    repoScope: { ...repoScope, repos: [...repoScope.repos] },
    selectionIdentity,
  }
}

/** Nothing for what is no record of this kind. The criteria may name what a provider no longer offers. */
export function restoreExplorerRecord<Criteria extends Windows>(
  stored: unknown,
  providerId: ProviderId,
  now: number,
): ExplorerRecord<Criteria> | undefined {
  const record = recordOf(stored)
  const criteria = recordOf(record?.criteria)
  if (!record || !criteria) return undefined
  // Days are rounded and never fall below zero, so a stored -3 gives today's date. Without a
  // finite number there is no window.
  const startOf = (name: string): string | undefined => {
    const days = finiteNumberOf(criteria[name])
    return days === undefined ? undefined : daysBefore(now, Math.max(0, Math.round(days)))
  }
  // A list is restored even when it is empty, and a flag even when it is false, but an empty text
  // is left out.
  const restored = withoutUndefined({
    ...Object.fromEntries(lists.flatMap((name) => (name in criteria ? [[name, textsOf(criteria[name])]] : []))),
    ...Object.fromEntries(
      flags.flatMap((name) => (typeof criteria[name] === 'boolean' ? [[name, criteria[name]]] : [])),
    ),
    ...Object.fromEntries(texts.flatMap((name) => (textOf(criteria[name]) ? [[name, criteria[name]]] : []))),
    updatedAfter: startOf('updatedWithinDays'),
    createdAfter: startOf('createdWithinDays'),
  })
  return {
    criteria: restored as object as Criteria,
    repoScope: readRepoScope(record.repoScope),
    selectionIdentity: readSelectionIdentity(record.selectionIdentity, providerId),
  }
}
