import type { QueryClient } from '@tanstack/react-query'
import type { SessionMatches, TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { cancelRead } from '../cache/query-client.ts'
import { queryKeys } from '../cache/query-keys.ts'
import type { InvalidateOrDefer } from './refetch-when-visible.ts'

const minStep = 10
/** While old conversations are indexed, what was found is read again this often. */
const steps = 20

/** Follows the index: shows its state, and reads again what was searched whenever there is noticeably more to find. */
export function followTranscriptSearch(queryClient: QueryClient, invalidateOrDefer: InvalidateOrDefer) {
  let wasRunning = false
  let doneAtLastStep = 0

  return (status: TranscriptSearchStatus): void => {
    const statusKey = queryKeys.transcriptSearchStatus()
    const before = queryClient.getQueryData<TranscriptSearchStatus>(statusKey)
    const ranBefore = wasRunning || before?.backfill.running === true
    queryClient.setQueryData(statusKey, status)
    void cancelRead(queryClient, statusKey)

    const { running, sessionsDone, sessionsTotal } = status.backfill
    const step = Math.max(minStep, Math.ceil(sessionsTotal / steps))
    const crossesStep = running && Math.floor(sessionsDone / step) > Math.floor(doneAtLastStep / step)
    const hasFinished = !running && (ranBefore || sessionsDone > 0)
    wasRunning = running
    if (crossesStep) doneAtLastStep = sessionsDone
    if (!running) doneAtLastStep = 0

    if (crossesStep || hasFinished) {
      invalidateOrDefer(queryKeys.transcriptMatchesRoot())
      void queryClient.invalidateQueries({ queryKey: queryKeys.transcriptSearchResultsRoot() })
      void queryClient.invalidateQueries({ queryKey: queryKeys.sessionTranscriptMatchesRoot() })
    } else if (status.activated) {
      invalidateOrDefer(queryKeys.transcriptMatchesRoot(), isNotYetUsable)
    }
  }
}

/** An answer from before the index could be searched. */
const isNotYetUsable = (matches: unknown) =>
  (matches as SessionMatches | undefined)?.answers.some(({ status }) => status !== 'ok' && status !== 'too-short') ??
  false
