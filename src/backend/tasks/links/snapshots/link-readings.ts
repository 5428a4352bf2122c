/** What a stored link says now, where its columns alone would mislead. */
import type { ChecksState } from '#common/tasks/link-facts.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'

/** Null while the stored checks are those of an earlier head. */
export const currentChecks = ({ checks, checksHeadSha, headSha }: LinkRecord): ChecksState | null =>
  checksHeadSha === headSha ? checks : null

/** Checks begin some time after a push. Where a head has none for this long, none may come. */
export const noChecksAfterMs = 10 * 60_000

/** A snapshot leaves out an empty list, so only a link that was never read has unknown reviews. */
export const knownReviews = ({ reviewsBy, syncedAt }: LinkRecord): string[] | null =>
  reviewsBy ?? (syncedAt ? [] : null)
