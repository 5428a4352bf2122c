import { searchTerms, termsMatch } from '#common/task-query/search-terms.ts'
import type { TaskTextMatch, TaskTextQuery } from '#common/task-query/text-match.ts'
import { orderSources, type SearchSource } from '#common/task-query/tokens.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { TaskRecord } from '#backend/storage/tables/task-records.ts'

type SearchTables = Pick<
  AppDatabase,
  'listTaskSummaries' | 'listTaskFileTexts' | 'listFsResources' | 'getTaskFsResourceBindings'
>
type Texts = (string | null | undefined)[]
/** Conversations have an index of their own. */
type TextSource = Exclude<SearchSource, 'chats'>

/** Reads only what a query asks for, and that once. */
function createTextReader(db: SearchTables): (task: TaskRecord, source: TextSource) => Texts {
  let files: Map<string, ReturnType<SearchTables['listTaskFileTexts']>> | undefined
  let fileNames: Map<string, string> | undefined

  /** Read for all tasks at once: one read for each task would hold up everything else. */
  function textsOf(taskId: string, isNote: boolean) {
    files ??= Map.groupBy(db.listTaskFileTexts(), (file) => file.taskId)
    return files.get(taskId)?.filter(({ kind }) => (kind === 'markdown') === isNote) ?? []
  }

  function filesOf({ id, fsResourceIds }: TaskRecord): Texts {
    const names = (fileNames ??= new Map(
      db.listFsResources().flatMap((resource) => (resource.kind === 'file' ? [[resource.id, resource.name]] : [])),
    ))
    const bound = fsResourceIds.some((resourceId) => names.has(resourceId)) ? db.getTaskFsResourceBindings(id) : []
    return [
      ...textsOf(id, false).map(({ title, filename }) => title ?? filename),
      ...bound.filter(({ bindingState }) => bindingState !== 'removing').map(({ resourceId }) => names.get(resourceId)),
    ]
  }

  return (task, source) => {
    switch (source) {
      case 'name':
        return [task.name]
      case 'notes':
        return textsOf(task.id, true).flatMap(({ title, content }) => [title, content])
      case 'files':
        return filesOf(task)
      case 'links':
        return task.links
          .filter(({ bindingState }) => bindingState !== 'removing')
          .flatMap(({ link, label }) => [link.url, link.identifier, link.movedTo?.identifier, link.title, label])
    }
  }
}

/** For each query the tasks whose texts hold all its words, the most recently updated first. */
export function matchTaskText(
  { queries }: { queries: readonly TaskTextQuery[] },
  db: SearchTables,
): { answers: TaskTextMatch[][] } {
  const asked = queries.map(({ query, sources }) => ({
    terms: searchTerms(query),
    sources: orderSources(sources).filter((source) => source !== 'chats'),
    matches: [] as TaskTextMatch[],
  }))
  const searching = asked.filter(({ terms }) => terms.length > 0)
  const tasks = searching.length > 0 ? db.listTaskSummaries() : []
  const readTexts = createTextReader(db)

  for (const task of tasks.toSorted((a, b) => b.updatedAt.localeCompare(a.updatedAt) || (a.id < b.id ? -1 : 1))) {
    const texts: Partial<Record<TextSource, string[]>> = {}
    const textsOf = (source: TextSource) =>
      (texts[source] ??= readTexts(task, source).flatMap((text) => (text ? foldLetters(text) : [])))
    for (const { terms, sources, matches } of searching) {
      const matched = sources.filter((source) => termsMatch(terms, textsOf(source)))
      if (matched.length > 0) matches.push({ taskId: task.id, sources: matched })
    }
  }
  return { answers: asked.map(({ matches }) => matches) }
}
