/** Reads facts from stored links whose columns alone would mislead. */
import type { ChecksState } from '#common/tasks/link-facts.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'

/** The state of a link's checks; null while the stored ones belong to an earlier head. */
export const currentChecks = ({ checks, checksHeadSha, headSha }: LinkRecord): ChecksState | null =>
  checksHeadSha === headSha ? checks : null

/** After this time without checks, a new head counts as having none. They begin some time after a push. */
export const noChecksAfterMs = 10 * 60_000

/** The reviews of a link; null when it was never read. A snapshot leaves out an empty list. */
export const knownReviews = ({ reviewsBy, syncedAt }: LinkRecord): string[] | null =>
  reviewsBy ?? (syncedAt ? [] : null)
