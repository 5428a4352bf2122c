/*
 * Derives from a dashboard item the facts that lists are grouped and filtered by: role, attention,
 * priority, age and milestone. The functions only read the item, and the age takes the present
 * time as an argument, so a whole list can be judged by one moment. The constant arrays stand in
 * the order in which item-sections.ts shows their groups.
 */
import type { Milestone } from '#common/providers/models/item-parts.ts'
import { isGitHubProvider, isGitLabProvider } from '#common/providers/provider-ids.ts'
import { noValue } from '#common/task-query/vocabulary.ts'
import { itemRecord, type DashboardItem } from '#ui/work/items/items.ts'
import { pullRequestReviewState, type PullRequestReviewState } from '#ui/work/items/review-state.ts'

/** How an item concerns the person. */
export const itemRoles = ['reviewer', 'assignee', 'author', 'mentioned'] as const
export type ItemRole = (typeof itemRoles)[number]

const roleOfRelationship = { assigned: 'assignee', authored: 'author', mentioned: 'mentioned' } as const

export function roleOfItem(item: DashboardItem): ItemRole | null {
  if (item.kind === 'pr') return item.role === 'unknown' ? null : item.role
  // The stated relationship goes first. The two flags count only when it is absent or not in the
  // table, and being assigned then outranks having written the issue.
  const { relationship } = item
  const { assignedToMe, authoredByMe } = item.issue.issue
  if (relationship && relationship in roleOfRelationship) {
    return roleOfRelationship[relationship as keyof typeof roleOfRelationship]
  }
  return assignedToMe ? 'assignee' : authoredByMe ? 'author' : null
}

/** The most pressing first. */
export const itemAttentions: readonly PullRequestReviewState[] = [
  'changes-requested',
  'merge-blocked',
  'ready-to-merge',
  'approved-with-comments',
  'comments',
]

export const attentionOfItem = (item: DashboardItem): PullRequestReviewState | null =>
  item.kind === 'pr' ? pullRequestReviewState(item.pr.pullRequest) : null

export const itemPriorities = ['urgent', 'high', 'medium', 'low', 'none', 'not-applicable'] as const
export type ItemPriority = (typeof itemPriorities)[number]

/**
 * Searched from the top, so an item labelled both `P1` and `critical` is urgent. Each pattern
 * covers the whole word, which keeps `highlight` from counting as high.
 */
const priorityWords: readonly [ItemPriority, RegExp][] = [
  ['urgent', /^(urgent|critical|blocker|highest|p0)$/],
  ['high', /^(high|major|p1)$/],
  ['medium', /^(medium|normal|moderate|p2)$/],
  ['low', /^(low|lowest|minor|trivial|p[3-9])$/],
]

/** Hosts have no field for it, so people put it in labels such as `priority: high` or `P1`. */
export function priorityOfItem({ kind, labels }: Pick<DashboardItem, 'kind' | 'labels'>): ItemPriority {
  if (kind === 'pr') return 'not-applicable'
  // `Priority: High` becomes `priority: high`, then `high`. In the pattern `priority` has to stand
  // before `prio`, or `rity: high` would be left.
  const words = labels.map((label) =>
    label
      .toLowerCase()
      .replace(/^(priority|prio|severity)[\s:/_-]*/, '')
      .trim(),
  )
  return priorityWords.find(([, pattern]) => words.some((word) => pattern.test(word)))?.[0] ?? 'none'
}

export const itemAges = ['today', 'week', 'month', 'older'] as const
export type ItemAge = (typeof itemAges)[number]

const dayMs = 86_400_000

/**
 * Counts back from now, not by calendar day: 23 hours is `today`, exactly 7 days is `month`. A
 * future date is `today`, and one that can't be parsed is `older`, since NaN fails each
 * comparison.
 */
export function ageOfItem({ createdAt }: Pick<DashboardItem, 'createdAt'>, now: number): ItemAge {
  const days = (now - Date.parse(createdAt)) / dayMs
  return days < 1 ? 'today' : days < 7 ? 'week' : days < 30 ? 'month' : 'older'
}

export const unknownMilestone = '__unknown-milestone__'
export const milestoneNotApplicable = '__milestone-not-applicable__'

export const milestoneOfItem = (item: DashboardItem): Milestone | null | undefined => itemRecord(item).milestone

/** Milestones of one title belong together, whichever repository they stand in. */
export function milestoneKeyOf(item: DashboardItem): string {
  // On GitHub and GitLab, null stands for no milestone and undefined for one that isn't known.
  // Elsewhere both count as not applicable, yet a milestone that is there still groups by its
  // title.
  const milestone = milestoneOfItem(item)
  if (milestone) return milestone.title
  if (!isGitHubProvider(item.provider) && !isGitLabProvider(item.provider)) return milestoneNotApplicable
  return milestone === null ? noValue.milestone : unknownMilestone
}
