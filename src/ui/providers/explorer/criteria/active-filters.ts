/*
 * Counts the filters that differ from what a list begins with. `activeFilterCount` adds the picks
 * shared by all lists to the count for the explorer's state, whose `type` decides which dimensions
 * are compared. Each dimension adds at most one, however many values it holds.
 */
import type { IssueCapabilities, PullRequestCapabilities } from '#common/providers/read-answers.ts'
import type { IssueCriteria, PullRequestCriteria } from '#common/providers/read-requests.ts'
import type { PullRequestStateFilter } from '#common/providers/search-criteria.ts'
import { draftModeOf } from './filter-options.ts'
import { issuePresetOf } from './issue-criteria.ts'
import { pullRequestPresetOf } from './pull-request-criteria.ts'
import { defaultWindowDays, windowDaysOf } from './time-window.ts'

export const linkedFilters = ['all', 'no-current', 'none', 'archived', 'current'] as const
/** Which items a list leaves out for the tasks that they are linked to. */
export type LinkedFilter = (typeof linkedFilters)[number]
export const defaultLinkedFilter: LinkedFilter = 'no-current'

type ExplorerState =
  | { type: 'client'; scope?: string; repoPicked: boolean; prState?: PullRequestStateFilter }
  | { type: 'issue'; criteria: IssueCriteria; capabilities: IssueCapabilities; now: number }
  | { type: 'pr'; criteria: PullRequestCriteria; capabilities: PullRequestCapabilities; now: number }

/**
 * An absent pick counts like `false`, so a caller can leave out those that its provider doesn't
 * have.
 */
export interface ActiveFilters {
  providerPicked: boolean
  jiraProjectPicked?: boolean
  linearTeamPicked?: boolean
  linearProjectPicked?: boolean
  linked: LinkedFilter
  explorer: ExplorerState
}

const countTrue = (facts: readonly (boolean | undefined)[]): number => facts.filter(Boolean).length

/**
 * A list without a start is unbounded, which also differs from the default window and therefore
 * counts.
 */
const isOtherWindow = (start: string | undefined, now: number) => windowDaysOf(start, now) !== defaultWindowDays

function countOfExplorer(state: ExplorerState): number {
  switch (state.type) {
    case 'client': {
      // A missing scope or state reads as its default and adds nothing.
      const { scope = 'mine', repoPicked, prState = 'all' } = state
      return countTrue([scope !== 'mine', repoPicked, prState !== 'all'])
    }
    case 'issue': {
      // A dimension that the host can't filter by is skipped through its capability, since the
      // person could not have set it. Three labels add one, as does a single label.
      const { criteria, capabilities, now } = state
      return countTrue([
        issuePresetOf(criteria, capabilities) !== 'mine',
        (criteria.state ?? 'open') !== 'open',
        capabilities.updatedAfter && isOtherWindow(criteria.updatedAfter, now),
        Boolean(criteria.labels?.length),
      ])
    }
    case 'pr': {
      const { criteria, capabilities, now } = state
      // No states at all means `open`. Two or more count as one filter even when `open` is among
      // them, so `['open', 'closed']` adds one.
      const { states = [] } = criteria
      return countTrue([
        pullRequestPresetOf(criteria, capabilities) !== 'mine',
        states.length > 1 || (states[0] ?? 'open') !== 'open',
        capabilities.updatedAfter && isOtherWindow(criteria.updatedAfter, now),
        capabilities.draft && draftModeOf(criteria) !== 'any',
      ])
    }
  }
}

/** How many filters narrow or widen what a list shows at first. */
export const activeFilterCount = (filters: ActiveFilters): number => {
  const { explorer, jiraProjectPicked, linearProjectPicked, linearTeamPicked, linked, providerPicked } = filters
  const picked = [providerPicked, jiraProjectPicked, linearTeamPicked, linearProjectPicked]
  return countTrue([...picked, linked !== defaultLinkedFilter]) + countOfExplorer(explorer)
}
