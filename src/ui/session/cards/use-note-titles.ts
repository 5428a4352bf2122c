import { useQueries } from '@tanstack/react-query'
import { useMemo } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { noteTaskQuery, taskContextQuery } from '#ui/work/tasks/notes.ts'

/** The titles of notes by id. Notes without a title are missing. */
export function useNoteTitles(noteIds: readonly string[]): ReadonlyMap<string, string> {
  const client = useBackendClient()
  const notes = useQueries({
    queries: noteIds.map((noteId) => noteTaskQuery(client, noteId)),
    combine: (answers) =>
      answers.flatMap(({ data }, index) =>
        data?.status === 'known' ? [{ noteId: noteIds[index]!, taskId: data.taskId }] : [],
      ),
  })
  const byTask = [...Map.groupBy(notes, ({ taskId }) => taskId)]
  // `combine` answers a list, because the library keeps a list the same as long as its entries are equal.
  const titles = useQueries({
    queries: byTask.map(([taskId]) => taskContextQuery(client, taskId)),
    combine: (answers) =>
      answers.flatMap(({ data }, index) => {
        const wanted = new Set(byTask[index]?.[1].map(({ noteId }) => noteId))
        return (data?.items ?? []).flatMap(({ id, title }): [string, string][] => {
          const text = title?.trim()
          return wanted.has(id) && text ? [[id, text]] : []
        })
      }),
  })
  return useMemo(() => new Map(titles), [titles])
}
