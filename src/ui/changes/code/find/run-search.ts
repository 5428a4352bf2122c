/*
 * Searches texts and hands the result to a callback. Plain text is searched on the spot, before
 * runSearch returns; an expression gets a worker of its own, which is ended after its first answer
 * or error.
 */
import type { FindOptions } from '#common/text/find-in-text.ts'
import { findMatches, type SearchResult } from './find-matches.ts'

/** Reports at once, or later for an expression. Answers the function that ends the search. */
export function runSearch(
  texts: readonly string[],
  query: string,
  options: FindOptions,
  onResult: (result: SearchResult) => void,
): () => void {
  if (!options.regex || query === '') {
    onResult(findMatches(texts, query, options))
    return () => {}
  }
  const worker = new Worker(new URL('find-worker.ts', import.meta.url), { type: 'module' })
  worker.addEventListener('message', ({ data }: MessageEvent<SearchResult>) => {
    worker.terminate()
    onResult(data)
  })
  worker.addEventListener('error', ({ message }) => {
    worker.terminate()
    onResult({ matches: [], capped: false, error: message })
  })
  worker.postMessage([texts, query, options])
  // Ending the worker early means that onResult is not called for this search.
  return () => worker.terminate()
}
