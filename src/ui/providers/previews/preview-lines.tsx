/*
 * Draws the short lines of a preview that tell of reviews, branches and people. Each component
 * works from the data it is given and renders nothing when its part is missing, so a caller can
 * place them without checking first. The review line leaves the choice of facets to
 * `reviewFacetsOf` and only adds icons and translated texts.
 */
import { ArrowRight, Check, CircleDashed, GitBranch, TriangleAlert } from 'lucide-react'
import type { ProviderPullRequest } from '#common/providers/rows.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { prReviewSummary } from '#ui/work/menus/links/review-summary.ts'
import { PersonAvatar } from './person-avatar.tsx'
import styles from './previews.module.css'
import { reviewFacetsOf, type ReviewTone } from './review-facets.ts'

const facetIcons: Record<ReviewTone, IconComponent> = { good: Check, bad: TriangleAlert, waiting: CircleDashed }

/**
 * `status` comes from the caller, since it isn't read from the pull request here. It goes with the
 * review summary and the queue state into the choice of facets.
 */
export function ReviewLines({ pullRequest, status }: { pullRequest: ProviderPullRequest; status: string }) {
  const t = useTranslation()
  const isQueued = pullRequest.mergeQueue?.status === 'queued'
  const facets = reviewFacetsOf(prReviewSummary(pullRequest), { status, isQueued })
  if (facets.length === 0) return null
  return (
    <ul className={styles.facets}>
      {facets.map(({ label, state, tone }) => {
        // The tone picks the icon and also reaches the styles as `data-tone`. The label serves as
        // the list key, so two facets of one pull request must not share a label.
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
  // Without a head there is no line, even if the base is known. A head without a base is shown
  // alone, with no arrow.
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
  // An empty username counts as nobody, just as a missing avatar does.
  if (!avatar?.username) return null
  // Any role but 'author' reads as assignee.
  const label = t(avatar.role === 'author' ? 'dashboard.row.author' : 'dashboard.row.assignee', {
    name: avatar.username,
  })
  // Only the name is visible, so the role is told by the title and by the label for screen
  // readers.
  return (
    <span className={styles.person} title={label}>
      <PersonAvatar person={avatar} />
      <span aria-label={label}>{avatar.username}</span>
    </span>
  )
}
