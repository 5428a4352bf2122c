import { useEffect, useEffectEvent } from 'react'
import type { RepoFetchOutcome } from '#common/git/network.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'

/** A repository's last fetch. */
interface FetchRecord {
  /** When it started or ended, in milliseconds. */
  at: number
  failure?: string
  pending?: Promise<void>
}

export interface FetchFailure {
  repoId: string
  reason: string
}

const minUnattendedPauseMs = 5 * 60_000
type FetchRecords = ReadonlyMap<string, FetchRecord>

/** The page's one memory, so that two views never fetch the same repository at once. */
const fetchRecords = createPageValue<FetchRecords>(new Map())
const remember = (changed: readonly (readonly [repoId: string, record: FetchRecord])[]) =>
  fetchRecords.set(new Map([...fetchRecords.read(), ...changed]))

/** The person has fetched it by another way. */
export const noteFetched = (repoId: string): void => remember([[repoId, { at: Date.now() }]])

/** Fetches what is due, and answers everything there is to wait for. */
export function fetchDueRemotes(
  git: Pick<BackendClient['git'], 'fetchRepoRemotes'>,
  repoIds: readonly string[],
  isAskedFor: boolean,
): Promise<void>[] {
  const now = Date.now()
  const records = fetchRecords.read()
  const running = new Set(repoIds.flatMap((repoId) => records.get(repoId)?.pending ?? []))
  const due = [...new Set(repoIds)].filter((repoId) => {
    const record = records.get(repoId)
    return !record || (!record.pending && (isAskedFor || now - record.at >= minUnattendedPauseMs))
  })
  if (due.length > 0) {
    const pending = (async () => {
      let outcomes: readonly RepoFetchOutcome[]
      try {
        outcomes = await git.fetchRepoRemotes(due, isAskedFor ? 'user' : 'unattended')
      } catch (err) {
        const reason = errorMessage(err)
        outcomes = due.map((repoId) => ({ repoId, ok: false, reason }))
      }
      const failures = new Map(outcomes.flatMap(({ repoId, ok, reason = '' }) => (ok ? [] : [[repoId, reason]])))
      remember(due.map((repoId) => [repoId, { at: Date.now(), failure: failures.get(repoId) }]))
    })()
    remember(due.map((repoId) => [repoId, { at: now, pending }]))
    running.add(pending)
  }
  return [...running]
}

/** For whoever has turned to the remote again: it may be in reach by now. */
export function retryFailedFetch(git: Pick<BackendClient['git'], 'fetchRepoRemotes'>, repoId: string): void {
  const failed = fetchRecords.read().get(repoId)
  if (failed?.failure === undefined) return
  remember([[repoId, { ...failed, at: 0 }]])
  void fetchDueRemotes(git, [repoId], false)
}

const failuresIn = (records: FetchRecords, repoIds: readonly string[]): FetchFailure[] =>
  repoIds.flatMap((repoId) => {
    const reason = records.get(repoId)?.failure
    return reason === undefined ? [] : [{ repoId, reason }]
  })

export type RemoteFetch = ReturnType<typeof useRepositoryRemoteFetch>

/** Keeps the remote branches of some repositories current while a view shows them. */
export function useRepositoryRemoteFetch(repoIds: readonly string[], onDone: () => void) {
  const { git } = useBackendClient()
  const records = usePageValue(fetchRecords)

  /** Answers what failed. */
  const fetch = async (isAskedFor: boolean): Promise<FetchFailure[]> => {
    const running = fetchDueRemotes(git, repoIds, isAskedFor)
    await Promise.all(running)
    if (isAskedFor || running.length > 0) onDone()
    return failuresIn(fetchRecords.read(), repoIds)
  }

  const fetchUnattended = useEffectEvent(() => void fetch(false))
  const names = JSON.stringify(repoIds)
  useEffect(() => fetchUnattended(), [names])

  const times = repoIds.flatMap((repoId) => {
    const { at, pending, failure } = records.get(repoId) ?? {}
    return at === undefined || pending || failure !== undefined ? [] : [at]
  })
  return {
    /** When all of them were last known to be current, in milliseconds. */
    checkedAt: times.length === repoIds.length && times.length > 0 ? Math.min(...times) : undefined,
    fetching: repoIds.some((repoId) => records.get(repoId)?.pending !== undefined),
    failures: failuresIn(records, repoIds),
    fetch,
  }
}
