/*
 * Shows the reviewers of a pull request as a short row of avatars, with a tooltip that names them
 * all. Both draw a person through the same ringed avatar, and both take the colour from the
 * reviewer's state, so the row and the tooltip agree.
 */
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { PersonAvatar } from '#ui/providers/previews/person-avatar.tsx'
import { reviewerLooks, type Reviewer } from '#ui/providers/previews/reviewers.tsx'
import styles from './todo.module.css'

const mostAvatars = 3

/** Who reviews a pull request, and what each of them says of it. */
export function ReviewerAvatarStack({ entries }: { entries: readonly Reviewer[] }) {
  const t = useTranslation()
  // How many don't fit: 5 reviewers give 2, shown as a count after the third avatar. With 3 or
  // fewer it is zero or negative, and the count is left out.
  const hidden = entries.length - mostAvatars
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span className={styles.reviewers}>
          {entries.slice(0, mostAvatars).map((reviewer) => (
            <RingedAvatar key={reviewer.username} reviewer={reviewer} />
          ))}
          {hidden > 0 && (
            <span className={styles.moreReviewers}>{t('dashboard.preview.reviewers.more', { count: hidden })}</span>
          )}
        </span>
      </TooltipTrigger>
      <TooltipContent className={styles.reviewerLines}>
        {entries.map((reviewer) => (
          <ReviewerLine key={reviewer.username} reviewer={reviewer} />
        ))}
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * A reviewer without a state is drawn as `pending`. The line in the tooltip must use the same
 * fallback, or ring and words would differ.
 */
const RingedAvatar = ({ reviewer }: { reviewer: Reviewer }) => (
  <span className={mergeClassNames(styles.ringed, reviewerLooks[reviewer.state ?? 'pending'].tone)}>
    <PersonAvatar person={reviewer} className={styles.avatar} />
  </span>
)

function ReviewerLine({ reviewer }: { reviewer: Reviewer }) {
  const t = useTranslation()
  // The icon is hidden from assistive technology because the translated label beside it says the
  // same.
  const { icon: Icon, label, tone } = reviewerLooks[reviewer.state ?? 'pending']
  return (
    <span className={styles.reviewerLine}>
      <RingedAvatar reviewer={reviewer} />
      <span className={styles.reviewerName}>{reviewer.username}</span>
      <span className={mergeClassNames(styles.verdict, tone)}>
        <Icon aria-hidden className={iconClass('sm')} />
        {t(label)}
      </span>
    </span>
  )
}
