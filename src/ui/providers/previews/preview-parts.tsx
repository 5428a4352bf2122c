/*
 * Holds the building blocks of an item's preview: the chips at its head, the line on its state and
 * age, and the people involved. All of them start from a `DashboardItem` and branch on whether it
 * is an issue or a pull request, or read the underlying record through `itemRecord` where the kind
 * doesn't matter. The chips put provider, kind and role side by side, and the role chip gives way
 * to the review state of a pull request.
 */
import type { ItemAssignee, ItemPerson } from '#common/providers/rows.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import type { PullRequestStatus } from '#common/tasks/link-status.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { itemRecord, type DashboardItem, type PullRequestRole } from '#ui/work/items/items.ts'
import { pullRequestReviewState, type PullRequestReviewState } from '#ui/work/items/review-state.ts'
import { openExternalAddress, safeLink } from '#ui/foundation/links/external-address.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { ProviderMark } from '#ui/shell/marks/provider-mark.tsx'
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { PersonAvatar } from './person-avatar.tsx'
import styles from './preview.module.css'

/**
 * Opening goes through this check, so an address that `safeLink` doesn't pass on never reaches the
 * button.
 */
const addressOf = (item: DashboardItem) => safeLink(itemRecord(item).url)

export const PreviewHeaderChips = ({ item }: { item: DashboardItem }) => (
  <div className={styles.chips}>
    <Badge>
      <ProviderMark providerId={item.provider} />
      {providerNames[item.provider]}
    </Badge>
    <PreviewKindChip item={item} />
    <ItemRoleBadge item={item} />
  </div>
)

/** Says what the item is, and leads to it on its host. */
function PreviewKindChip({ item }: { item: DashboardItem }) {
  const t = useTranslation()
  const address = addressOf(item)
  const content = (
    <>
      {t(item.kind === 'pr' ? 'dashboard.preview.kind.pr' : 'dashboard.preview.kind.issue')}
      <span className={styles.ref}>{item.ref}</span>
    </>
  )
  // Without a usable address the chip still says what the item is, but can't be pressed.
  if (!address) return <Badge>{content}</Badge>
  return (
    <OptionalTooltip
      content={t('dashboard.preview.openTitle', { title: item.ref, provider: providerNames[item.provider] })}
    >
      <button type="button" className={styles.kindButton} onClick={() => openExternalAddress(address)}>
        <Badge>{content}</Badge>
      </button>
    </OptionalTooltip>
  )
}

/**
 * 'unknown' has no label, so it must be ruled out before this is indexed.
 */
const roleLabels: Record<Exclude<PullRequestRole, 'unknown'>, PlainMessageKey> = {
  author: 'dashboard.preview.role.author',
  reviewer: 'dashboard.preview.role.reviewer',
}
/**
 * Typed over the whole union, so a new review state doesn't compile until it has a label here.
 */
export const reviewLabels: Record<PullRequestReviewState, PlainMessageKey> = {
  'changes-requested': 'dashboard.preview.review.changesRequested',
  'merge-blocked': 'dashboard.preview.review.mergeBlocked',
  comments: 'dashboard.preview.review.comments',
  'approved-with-comments': 'dashboard.preview.review.approvedWithComments',
  'ready-to-merge': 'dashboard.preview.review.readyToMerge',
}

/** What the person has to do with the item; for a pull request first what its reviewers say. */
function ItemRoleBadge({ item }: { item: DashboardItem }) {
  const t = useTranslation()
  if (item.kind === 'issue') {
    // An issue has no reviews, so its relationship alone decides, and without one there is no
    // badge.
    return item.relationship ? <Badge>{t(`dashboard.preview.relationship.${item.relationship}`)}</Badge> : null
  }
  // The review state wins over the role: a reviewer of a pull request that is 'ready-to-merge'
  // sees that badge and not the one for reviewers.
  const review = pullRequestReviewState(item.pr.pullRequest)
  // Only 'ready-to-merge' counts as success. 'approved-with-comments' is still drawn as a warning.
  if (review)
    return <Badge variant={review === 'ready-to-merge' ? 'success' : 'warning'}>{t(reviewLabels[review])}</Badge>
  if (item.role === 'unknown') return null
  // Being asked to review stands out as a warning, while being the author stays neutral.
  return <Badge variant={item.role === 'reviewer' ? 'warning' : 'neutral'}>{t(roleLabels[item.role])}</Badge>
}

/** The states that hosts share. A tracker's have names of their own. */
const hostStates: ReadonlyMap<string, PullRequestStatus> = new Map([
  ['open', 'open'],
  ['opened', 'open'],
  ['draft', 'draft'],
  ['merged', 'merged'],
  ['closed', 'closed'],
])

/** How the item stands, where it lies, and when it last changed. */
export function PreviewMetaLine({ item, showsStatus = true }: { item: DashboardItem; showsStatus?: boolean }) {
  const t = useTranslation()
  const { kind, repo, statusCategory, statusToken, updatedAt } = item
  // The match is exact: 'opened' becomes 'open' and gets a translated label, but a token that
  // isn't in the map, such as 'In Review', is shown as it came. The icon is given the raw token in
  // both cases.
  const known = hostStates.get(statusToken)
  const now = useNow()
  return (
    <div className={styles.meta}>
      {showsStatus && (
        <span className={styles.status}>
          <ResourceKindIcon kind={kind} token={statusToken} category={statusCategory} size={14} />
          {known ? t(`taskDetail.pr.${known}`) : statusToken}
        </span>
      )}
      {repo && <span className={styles.repo}>{repo}</span>}
      <span className={styles.updated}>{messageAgeText(t, updatedAt, now)}</span>
    </div>
  )
}

/**
 * Puts the untranslated name before its role; both parts share one line, with the role in a span
 * of its own.
 */
export function PersonRoleLine({ username, role }: ItemPerson & { role: 'author' | 'assignee' }) {
  const t = useTranslation()
  return (
    <span className={styles.role}>
      {username} <span>{t(role === 'author' ? 'dashboard.preview.author' : 'dashboard.people.assignee')}</span>
    </span>
  )
}

/** The author and those who work on the item. */
export function PreviewPeople({ item }: { item: DashboardItem }) {
  // Issues and pull requests differ in their records, so both fields are read as optional. Missing
  // assignees count as none.
  const { author, assignees = [] }: { author?: ItemPerson; assignees?: ItemAssignee[] } = itemRecord(item)
  if (!author && assignees.length === 0) return null
  // The author comes first, then the assignees in their given order. Somebody who is both appears
  // twice, once for each role, and the role in the list key keeps those two entries apart.
  const people = [
    ...(author ? [{ ...author, role: 'author' as const }] : []),
    ...assignees.map((assignee) => ({ ...assignee, role: 'assignee' as const })),
  ]
  return (
    <div className={styles.people}>
      {people.map((person) => (
        <span key={`${person.role}:${person.username}`} className={styles.person}>
          <PersonAvatar person={person} />
          <PersonRoleLine {...person} />
        </span>
      ))}
    </div>
  )
}
