import { setImmediate as nextTurn } from 'node:timers/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import type { TaskTextMatch, TaskTextQuery } from '#common/task-query/text-match.ts'
import { distinct, orderSources } from '#common/task-query/tokens.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** How many tasks are searched at once. After years there are tens of thousands, and others are served in between. */
const tasksAtOnce = 200

/**
 * Finds, for each query, the tasks whose texts contain all its words. The latest updated ones come first, or they keep
 * the order of their ids.
 */
export async function matchTaskText(
  { queries }: { queries: readonly TaskTextQuery[] },
  db: Pick<AppDatabase, 'isClosed' | 'listTaskIdsByUpdate' | 'listTaskTexts'>,
  ids?: readonly string[],
): Promise<{ answers: TaskTextMatch[][] }> {
  const asked = queries.map(({ query, sources }) => ({
    terms: searchTerms(query),
    sources: orderSources(sources).filter((source) => source !== 'chats'),
    matches: [] as TaskTextMatch[],
  }))
  const searching = asked.filter(({ terms }) => terms.length > 0)
  const wanted = distinct(searching.flatMap(({ sources }) => sources))

  for (const taskIds of new ChunkIterator(wanted.length > 0 ? (ids ?? db.listTaskIdsByUpdate()) : [], tasksAtOnce)) {
    const texts = new Map(wanted.map((source) => [source, Map.groupBy(db.listTaskTexts(taskIds, source), taskOf)]))
    for (const taskId of taskIds) {
      const folded = new Map(
        wanted.map((source) => [
          source,
          (texts.get(source)!.get(taskId) ?? []).map(({ text }) => foldLetters(text ?? '')),
        ]),
      )
      for (const { terms, sources, matches } of searching) {
        const matched = sources.filter((source) => termsMatch(terms, folded.get(source)!))
        if (matched.length > 0) matches.push({ taskId, sources: matched })
      }
    }
    await nextTurn()
    if (db.isClosed()) break
  }
  return { answers: asked.map(({ matches }) => matches) }
}

const taskOf = ({ taskId }: { taskId: string }) => taskId
