/*
 * Tells the link refresh which pull requests held tasks wait for and how thoroughly to read each.
 * Holds are listed from the database at each call, so a task that was put on hold or taken back
 * counts at once. Holds on reviews also get their baseline read through `onPass`.
 */
import { waitsForPullRequest } from '#common/tasks/wake.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkReadParticipant } from '../links/refresh/link-read-participant.ts'
import { listWakeBindings, type HoldService } from './hold-service.ts'

/** Keeps the stored facts about pull requests recent for which held tasks wait. */
export function createWakeLinkReads(
  db: AppDatabase,
  holds: Pick<HoldService, 'awaitsReviewBaseline' | 'readReviewBaseline'>,
): LinkReadParticipant {
  // Shared by all calls of `reads`, so a pull request gets its full read for a wait on any review
  // once, and standard ones afterwards.
  const linksWithReadReviews = new Set<string>()
  const listHolds = () =>
    db.listWakeHolds().flatMap(({ taskId, wake }) => (waitsForPullRequest(wake) ? [{ taskId, wake }] : []))

  return {
    standing: () => listHolds().length > 0,
    // A review hold without its baseline is left out here, because `onPass` hands it to
    // `readReviewBaseline`.
    reads: () =>
      listHolds()
        .filter(({ taskId, wake }) => wake.on !== 'review' || !holds.awaitsReviewBaseline(taskId))
        .flatMap(({ taskId, wake }) =>
          listWakeBindings(db, taskId, wake).map(({ id: bindingId, link: { id: linkId, provider } }) => {
            const isFirstOfReviews = wake.on === 'review' && wake.anyPr && !linksWithReadReviews.has(linkId)
            if (isFirstOfReviews) linksWithReadReviews.add(linkId)
            return {
              linkId,
              taskId,
              bindingId,
              provider,
              read: wake.on === 'ci' || isFirstOfReviews ? 'full' : 'standard',
            }
          }),
        ),
    async onPass() {
      const awaitsReviews = listHolds().filter(({ wake }) => wake.on === 'review')
      // One after another, those of a silent host would keep all others waiting for minutes.
      await Promise.all(awaitsReviews.map(({ taskId }) => holds.readReviewBaseline(taskId)))
    },
  }
}
