/*
 * Caches a repository list for each set of options and announces an answer that differs from the
 * one before it. A request is turned into a cache key, its state moves to the end of a map of
 * limited size, and the read goes through the shared cache. The answer is then reduced to a text
 * signature and compared with the last one under the same key. Dropping the lists also marks the
 * remembered keys, so that their next read is forced.
 */
import type { PageAnswer, RepositoryListOutcome } from '#common/providers/read-answers.ts'
import { normalizeRecentListOptions, type RecentListOptions } from '#common/providers/recent-list-options.ts'
import { lifetimes, type ReadCache } from './read-cache.ts'

type RepositoryList = PageAnswer & RepositoryListOutcome

const mostOptionKeys = 8
const forcedAfterDropMs = 180_000

/**
 * The parts are sorted, so the same repositories in another order give the same text and cause no
 * announcement.
 */
function signatureOf(list: RepositoryList, rowLines: string[]): string {
  const sorted = (texts: string[]) => texts.toSorted().join(' ')
  const tagged = (tag: string, ids: string[] = []) => ids.toSorted().map((id) => `${tag}:${id}`)
  return [
    [
      list.fetchFailed ? 'incomplete' : 'complete',
      ...tagged('failed', list.failedProviderIds),
      ...tagged('incomplete', list.incompleteProviderIds),
    ].join(' '),
    sorted(list.warnings.map(({ providerId, kind = '', isAuth }) => `${providerId}:${kind}:${isAuth}`)),
    sorted(list.skippedRepos.map(({ key, openCount }) => `${key}:${openCount}`)),
    sorted(list.cappedRepos.map(({ key, listed }) => `${key}:${listed}`)),
    sorted(list.pendingRepos.map(({ providerId, count }) => `${providerId}:${count}`)),
    sorted(list.listedRepos.map(({ key }) => key)),
    ...rowLines.toSorted(),
  ].join('\n')
}

/** Caches one of the two lists of the person's repositories, for each set of options that was requested lately. */
export function createRepositoryListCache<List extends RepositoryList>(
  cache: ReadCache,
  list: {
    key: string
    read: (force: boolean, options: RecentListOptions) => Promise<List>
    rowLines: (answer: List) => string[]
    announce: () => void
  },
) {
  /** States by cache key, the last used one last. */
  const states = new Map<string, { lastSignature?: string; forcedAt?: number }>()
  const forget = () => cache.invalidatePrefix(`${list.key}:`)

  return {
    forget,
    announce: list.announce,
    list: (given: unknown, forceSync = false): Promise<List> => {
      const options = normalizeRecentListOptions(given)
      const key = `${list.key}:${options.updatedWithinDays}:${options.includeRepos.join(',')}`
      const state = states.get(key) ?? {}
      // A Map leaves a key in its place when it is set again, so it has to be deleted first to
      // become the last one.
      states.delete(key)
      states.set(key, state)
      // With nine keys this yields the first, which is the least recently used; with eight or
      // fewer it yields none.
      for (const unused of [...states.keys()].slice(0, -mostOptionKeys)) {
        states.delete(unused)
        cache.invalidate(unused)
      }
      // Without a drop, -Infinity makes the elapsed time infinite, so only `forceSync` can force
      // the read.
      const force = forceSync || Date.now() - (state.forcedAt ?? -Infinity) < forcedAfterDropMs
      // One drop forces one read of each key, so the mark is used up here.
      state.forcedAt = undefined
      const reading = { key, operation: 'repository list', lifetime: lifetimes.repositoryLists, forceRefresh: force }
      return cache.read(
        reading,
        () => list.read(force, options),
        (answer) => {
          const signature = signatureOf(answer, list.rowLines(answer))
          if (signature === state.lastSignature) return
          state.lastSignature = signature
          list.announce()
        },
      )
    },
    resetSignature(): void {
      // Any answer differs from undefined, so the next one is announced even if its content is the
      // same.
      for (const state of states.values()) state.lastSignature = undefined
    },
    /** Makes the next read of each list ask the hosts, whether its repositories are due or not. */
    drop(): void {
      for (const state of states.values()) state.forcedAt = Date.now()
      forget()
    },
  }
}
