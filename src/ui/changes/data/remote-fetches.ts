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
  failedRemotes?: readonly string[]
  pending?: Promise<void>
}

export interface FetchFailure {
  repoId: string
  reason: string
  /** The remotes that didn't answer. Where this is missing, nothing was fetched. */
  failedRemotes?: readonly string[]
}

/** Whether a branch is known as it is now: it is local, or its remote was reached. */
export const wasFetched = (branch: string, failures: readonly FetchFailure[], remotes: readonly string[]): boolean =>
  failures.every(({ failedRemotes = remotes }) => !failedRemotes.some((remote) => branch.startsWith(`${remote}/`)))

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
      const failures = new Map(
        outcomes.flatMap(({ repoId, ok, reason: failure = '', failedRemotes }) =>
          ok ? [] : [[repoId, { failure, failedRemotes }]],
        ),
      )
      remember(due.map((repoId) => [repoId, { at: Date.now(), ...failures.get(repoId) }]))
    })()
    remember(due.map((repoId) => [repoId, { at: now, pending }]))
    running.add(pending)
  }
  return [...running]
}

/** Fetches also when that was done just now: there is reason to think that the remote has changed since. */
export function fetchAnew(git: Pick<BackendClient['git'], 'fetchRepoRemotes'>, repoId: string): void {
  remember([[repoId, { ...fetchRecords.read().get(repoId), at: 0 }]])
  void fetchDueRemotes(git, [repoId], false)
}

/** For whoever has turned to a remote again, when none was in reach: they may be by now. */
export function retryFailedFetch(
  git: Pick<BackendClient['git'], 'fetchRepoRemotes'>,
  repoId: string,
  remotes: readonly string[],
): void {
  const record = fetchRecords.read().get(repoId)
  const { failure, failedRemotes = remotes } = record ?? {}
  if (!record || failure === undefined || remotes.some((remote) => !failedRemotes.includes(remote))) return
  fetchAnew(git, repoId)
}

const failuresIn = (records: FetchRecords, repoIds: readonly string[]): FetchFailure[] =>
  repoIds.flatMap((repoId) => {
    const { failure: reason, failedRemotes } = records.get(repoId) ?? {}
    return reason === undefined ? [] : [{ repoId, reason, failedRemotes }]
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
