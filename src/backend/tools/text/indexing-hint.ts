import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'

/** The hint for an answer that may lack conversations, since the index is still being built. */
export const indexingHint = ({ backfill }: Pick<TranscriptSearchStatus, 'backfill'>): string | undefined =>
  backfill.running
    ? `Only ${backfill.sessionsDone} of ${backfill.sessionsTotal} sessions are indexed yet. Search again in a moment for the rest.`
    : undefined
