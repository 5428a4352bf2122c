/**
 * Decides what is news of a pull request or an issue, for everybody who waits for it: holds, watches and automations.
 * What people and checks did is known by the id that the host gives it, so that a second review by the same person is
 * news, and nothing is news twice. It counts from the moment when somebody asked, even if the host answered only later.
 *
 * A link stores its reviews as texts, one for each reviewer: `octo:approved@1f2e3d4 REVIEW_ID
 * 2027-01-02T03:04:05.000Z`. Some hosts tell no id and no time, and reviews that were stored earlier have neither.
 */
import type { PullRequestReview } from '#common/providers/rows.ts'
import type { ReviewWakeReason } from '#common/tasks/wake.ts'
import type { HostClocks } from '#backend/providers/data/metering/host-clocks.ts'

const submittedStates = ['approved', 'changes_requested', 'commented']

export const toReviewEntries = (reviews: readonly PullRequestReview[]): string[] =>
  reviews
    .filter(({ state }) => submittedStates.includes(state))
    .map(({ username, state, commitOid, reviewId, submittedAt }) =>
      [`${username}:${state}${commitOid ? `@${commitOid.slice(0, 7)}` : ''}`, reviewId, reviewId && submittedAt]
        .filter(Boolean)
        .join(' '),
    )

function readEntry(entry: string) {
  const [what = entry, id, at] = entry.split(' ')
  return { what, id, at }
}

export function parseReviewEntry(entry: string): { reviewer: string; reason: ReviewWakeReason } {
  const { what } = readEntry(entry)
  const [, reviewer = what, state] = /^(.*):(\w+)(?:@\w+)?$/.exec(what) ?? []
  const reason = state === 'changes_requested' ? 'changes-requested' : state === 'approved' ? state : 'reviewed'
  return { reviewer, reason }
}

function isSame(a: string, b: string): boolean {
  const [one, other] = [readEntry(a), readEntry(b)]
  return one.id && other.id ? one.id === other.id : one.what === other.what
}

export const newReviews = (reviewsBy: readonly string[], seen: readonly string[]): string[] =>
  reviewsBy.filter((entry) => !seen.some((known) => isSame(entry, known)))

/** How many reviews are remembered, which is more than a pull request has reviewers. */
const maxRemembered = 200

/**
 * The reviews that are known from now on. A host may answer from an old copy for a while, so earlier reviews stay, and
 * so do ids that a more complete read had given.
 */
export function rememberReviews(reviewsBy: readonly string[], seen: readonly string[]): string[] {
  const current = reviewsBy.map((entry) =>
    readEntry(entry).id ? entry : (seen.find((known) => isSame(entry, known)) ?? entry),
  )
  const earlier = seen.filter((known) => readEntry(known).id && !current.some((entry) => isSame(entry, known)))
  return [...earlier, ...current].slice(-maxRemembered)
}

/**
 * Whether reviews have ids now that were remembered without one. With an id, another review by the same person will be
 * news.
 */
export const lacksKnownIds = (reviewsBy: readonly string[], seen: readonly string[]): boolean =>
  seen.some((known) => !readEntry(known).id && reviewsBy.some((entry) => readEntry(entry).id && isSame(entry, known)))

/** The most important thing that the reviews say; undefined without any. */
export function reviewReason(entries: readonly string[]): ReviewWakeReason | undefined {
  const reasons = entries.map((entry) => parseReviewEntry(entry).reason)
  return (['changes-requested', 'approved', 'reviewed'] as const).find((reason) => reasons.includes(reason))
}

/** An item, and when somebody asked for its news, by our clock. */
export interface Asked {
  url: string
  askedAt: string
}

/**
 * Whether something happened only after somebody had asked. For the first answer of a host after that. Something
 * without a time did not.
 */
export function hasComeSince({ toHostTime }: Pick<HostClocks, 'toHostTime'>, { url, askedAt }: Asked) {
  // A clock that was ahead when they asked would hide what came until now.
  const since = toHostTime(url, new Date(Math.min(Date.parse(askedAt), Date.now())).toISOString())
  return (at: string | undefined): boolean => at !== undefined && Date.parse(at) > Date.parse(since)
}

/**
 * The reviews that existed when somebody asked, from the first answer after that. When the host tells no times, these
 * are the ones in `known`.
 */
export function reviewsWhenAsked(
  clocks: Pick<HostClocks, 'toHostTime'>,
  asked: Asked,
  reviewsBy: readonly string[],
  known = reviewsBy,
) {
  const isLater = hasComeSince(clocks, asked)
  return reviewsBy.filter((entry) => {
    const { at } = readEntry(entry)
    return at ? !isLater(at) : known.some((each) => isSame(entry, each))
  })
}
