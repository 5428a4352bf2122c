import { useQueries } from '@tanstack/react-query'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { noteTaskQuery, taskContextQuery } from '#ui/tasks/data/notes.ts'

const noTitles: ReadonlyMap<string, string> = new Map()

/** The titles of notes by their ids, as far as they have one. */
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
  return useQueries({
    queries: byTask.map(([taskId]) => taskContextQuery(client, taskId)),
    combine(answers) {
      const titles = answers.flatMap(({ data }, index) => {
        const wanted = new Set(byTask[index]?.[1].map(({ noteId }) => noteId))
        return (data?.items ?? []).flatMap(({ id, title }): [string, string][] => {
          const text = title?.trim()
          return wanted.has(id) && text ? [[id, text]] : []
        })
      })
      return titles.length > 0 ? new Map(titles) : noTitles
    },
  })
}
