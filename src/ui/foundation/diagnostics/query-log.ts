/*
 * Sorts the events of the query cache into the calls of a `QueryLog`, and can write these to the
 * page's console. The debug scope is looked up once, when the log is installed: switching it on
 * later has no effect until installation runs again.
 */
import type { QueryCacheNotifyEvent, QueryClient } from '@tanstack/react-query'
import { isDebugging, pageLog } from './page-log.ts'

/** Hears what happens to the page's cached reads; `key` is a short text. */
export interface QueryLog {
  fetchStarted(hash: string, key: string): void
  fetchSettled(hash: string): void
  fetchAbandoned(hash: string): void
  cacheWritten(key: string): void
  invalidated(key: string): void
}

const maxKeyLength = 120

export function logQueryCacheEvent(log: QueryLog, event: QueryCacheNotifyEvent): void {
  const { query } = event
  const { queryHash: hash } = query
  // This comes for settled queries too, so a log must bear a hash with no open fetch.
  if (event.type === 'removed') log.fetchAbandoned(hash)
  if (event.type !== 'updated') return
  const key = query.queryKey.join(' ').slice(0, maxKeyLength)
  const { action } = event
  switch (action.type) {
    case 'fetch':
      return log.fetchStarted(hash, key)
    case 'success':
      // `setQueryData` also ends in `success`, but marked as manual.
      return action.manual ? log.cacheWritten(key) : log.fetchSettled(hash)
    case 'error':
      return log.fetchSettled(hash)
    case 'invalidate':
      return log.invalidated(key)
    case 'setState':
      // If a fetch is still running, its own end will be told later.
      if (query.state.fetchStatus === 'idle') log.fetchAbandoned(hash)
  }
}

/** Writes what happens to every read, for whoever debugs the scope `queries`. */
export function installQueryLog(queryClient: QueryClient): void {
  if (!isDebugging('queries')) return
  const write = (event: string) => (name: string) => pageLog('queries', `${event} ${name}`, {}, 'debug')
  const log: QueryLog = {
    // The hash comes first, so passing `write('started')` directly would write that and not the
    // readable key.
    fetchStarted: (_hash, key) => write('started')(key),
    fetchSettled: write('settled'),
    fetchAbandoned: write('abandoned'),
    cacheWritten: write('written'),
    invalidated: write('invalidated'),
  }
  queryClient.getQueryCache().subscribe((event) => logQueryCacheEvent(log, event))
}
