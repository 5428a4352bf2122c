/*
 * Shows the reviewers of a pull request as a short row of avatars, each with a badge for the state
 * of the review and a tooltip that spells it out. One table of looks supplies icon, tone and
 * label, so badge, name and tooltip can't disagree. Reviewers beyond the limit are only counted.
 */
import { Check, Clock, MessageSquare, Minus, TriangleAlert } from 'lucide-react'
import type { PullRequestReview, ReviewerState } from '#common/providers/rows.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PersonAvatar } from './person-avatar.tsx'
import styles from './preview.module.css'

const mostReviewers = 5

interface ReviewerLook {
  icon: IconComponent
  tone: string | undefined
  label: PlainMessageKey
}

/**
 * Shared by pending and requested, which look the same to the reader.
 */
const waiting: ReviewerLook = { icon: Clock, tone: styles.waiting, label: 'dashboard.preview.reviewer.pending' }
/**
 * The Record type demands a look for each reviewer state, so a new state fails to compile until it
 * is added here.
 */
export const reviewerLooks: Record<ReviewerState, ReviewerLook> = {
  approved: { icon: Check, tone: styles.approved, label: 'dashboard.preview.reviewer.approved' },
  changes_requested: {
    icon: TriangleAlert,
    tone: styles.refused,
    label: 'dashboard.preview.reviewer.changesRequested',
  },
  commented: { icon: MessageSquare, tone: styles.commented, label: 'dashboard.preview.reviewer.commented' },
  dismissed: { icon: Minus, tone: styles.waiting, label: 'dashboard.preview.reviewer.dismissed' },
  pending: waiting,
  requested: waiting,
}

/**
 * The state may be left out; the entry then treats the reviewer as pending.
 */
export type Reviewer = Pick<PullRequestReview, 'username' | 'avatarUrl'> & { state?: ReviewerState }

export function ReviewerAvatars({ reviewers }: { reviewers: readonly Reviewer[] }) {
  const t = useTranslation()
  // Zero or negative when all fit, hence the check for more than zero below. Seven reviewers show
  // five avatars and a count of 2. The list keeps its given order, so whoever should be seen has
  // to come first. Usernames serve as keys and must be unique in the list.
  const hidden = reviewers.length - mostReviewers
  return (
    <span className={styles.people}>
      {reviewers.slice(0, mostReviewers).map((reviewer) => (
        <ReviewerEntry key={reviewer.username} reviewer={reviewer} />
      ))}
      {hidden > 0 && <span className={styles.more}>{t('dashboard.preview.reviewers.more', { count: hidden })}</span>}
    </span>
  )
}

function ReviewerEntry({ reviewer }: { reviewer: Reviewer }) {
  const t = useTranslation()
  const { state = 'pending', username } = reviewer
  const { tone, label } = reviewerLooks[state]
  // Used for both the accessible name and the tooltip. The entry is exposed as a single image with
  // this name, so the state does not depend on seeing an icon or a colour.
  const description = `${username} — ${t(label)}`
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span role="img" aria-label={description} className={styles.person}>
          <span className={styles.reviewer}>
            <PersonAvatar person={reviewer} />
            <ReviewerStateBadge state={state} />
          </span>
          <span className={tone}>{username}</span>
        </span>
      </TooltipTrigger>
      <TooltipContent>{description}</TooltipContent>
    </Tooltip>
  )
}

function ReviewerStateBadge({ state }: { state: ReviewerState }) {
  // Renamed with a capital letter because JSX takes a lowercase tag for a DOM element.
  const { icon: Icon, tone } = reviewerLooks[state]
  return (
    <span aria-hidden className={mergeClassNames(styles.reviewState, tone)}>
      <Icon />
    </span>
  )
}
