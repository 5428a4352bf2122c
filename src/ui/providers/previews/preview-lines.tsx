import { ArrowRight, Check, CircleDashed, GitBranch, TriangleAlert } from 'lucide-react'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { DashboardItem } from '#ui/dashboard/model/items.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { prReviewSummary, type PullRequestReviewSummary } from '#ui/tasks/menus/links/link-items.ts'
import { PersonAvatar } from '#ui/tasks/resources/preview/person-avatar.tsx'
import styles from './previews.module.css'

type Tone = 'good' | 'bad' | 'waiting'

interface ReviewFacet {
  label: PlainMessageKey
  state: PlainMessageKey
  tone: Tone
}

const facetIcons: Record<Tone, IconComponent> = { good: Check, bad: TriangleAlert, waiting: CircleDashed }

const decisions = {
  approved: { state: 'providers.review.approved', tone: 'good' },
  changes_requested: { state: 'providers.review.changesRequested', tone: 'bad' },
  review_required: { state: 'providers.review.required', tone: 'waiting' },
} as const
const checkStates = {
  success: { state: 'providers.checks.success', tone: 'good' },
  failure: { state: 'providers.checks.failure', tone: 'bad' },
  pending: { state: 'providers.checks.pending', tone: 'waiting' },
  none: undefined,
} as const
const mergeStates = {
  mergeable: { state: 'providers.merge.mergeable', tone: 'good' },
  conflicts: { state: 'providers.merge.conflicts', tone: 'bad' },
  'failing-checks': { state: 'providers.merge.failingChecks', tone: 'bad' },
  'blocked-by-policy': { state: 'providers.merge.blocked', tone: 'waiting' },
  behind: { state: 'providers.merge.behind', tone: 'waiting' },
  unknown: undefined,
} as const

/** What stands between a pull request and its merge. One that is closed waits for nothing. */
export function reviewFacetsOf(
  { decision, checks, mergeability }: PullRequestReviewSummary,
  status: string,
): ReviewFacet[] {
  if (status === 'merged' || status === 'closed') return []
  const facets = [
    { label: 'providers.review.label', ...(decision && decisions[decision]) },
    { label: 'providers.checks.label', ...(checks && checkStates[checks]) },
    { label: 'providers.merge.label', ...(mergeability && mergeStates[mergeability]) },
  ] as const
  return facets.filter((facet): facet is typeof facet & ReviewFacet => 'state' in facet && facet.state !== undefined)
}

export function ReviewLines({ pullRequest, status }: { pullRequest: ProviderPullRequest; status: string }) {
  const t = useTranslation()
  const facets = reviewFacetsOf(prReviewSummary(pullRequest), status)
  if (facets.length === 0) return null
  return (
    <ul className={styles.facets}>
      {facets.map(({ label, state, tone }) => {
        const Icon = facetIcons[tone]
        return (
          <li key={label} data-tone={tone}>
            <Icon aria-hidden className={iconClass('sm')} />
            <span>
              {t(label)} · {t(state)}
            </span>
          </li>
        )
      })}
    </ul>
  )
}

/** The head keeps its end, which is what tells long branch names apart. */
export function BranchLine({ headBranch, baseBranch }: Pick<ProviderPullRequest, 'headBranch' | 'baseBranch'>) {
  if (!headBranch) return null
  return (
    <span className={styles.branches}>
      <GitBranch aria-hidden className={iconClass('sm')} />
      <span className={styles.head} title={headBranch}>
        <bdi>{headBranch}</bdi>
      </span>
      {baseBranch && (
        <>
          <ArrowRight aria-hidden className={iconClass('sm')} />
          <span className={styles.base}>{baseBranch}</span>
        </>
      )}
    </span>
  )
}

/** Who wrote a pull request, or works on an issue. */
export function PersonLine({ item: { avatar } }: { item: DashboardItem }) {
  const t = useTranslation()
  if (!avatar?.username) return null
  const label = t(avatar.role === 'author' ? 'dashboard.row.author' : 'dashboard.row.assignee', {
    name: avatar.username,
  })
  return (
    <span className={styles.person} title={label}>
      <PersonAvatar person={avatar} />
      <span aria-label={label}>{avatar.username}</span>
    </span>
  )
}
