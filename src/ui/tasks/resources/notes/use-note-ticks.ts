import { useQueryClient } from '@tanstack/react-query'
import { useMemo, useState } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { reportTaskFailure } from '#ui/work/tasks/task-action.ts'
import { putCachedNote, readNote, type Note } from '#ui/work/notes/note-edits.ts'
import { toggleTaskListLine } from './task-list-line.ts'

/** An agent that ticks one box after the other is quickly in between. */
const mostAttempts = 5

/** Lets the person tick the boxes of a note that they read: for `TaskToggleContext`. */
export function useNoteTicks(taskId: string, note: Note) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const [pending, setPending] = useState<ReadonlySet<number>>(new Set())

  return useMemo(() => {
    async function tick(line: number, checked: boolean) {
      const lineOf = ({ content }: Note) => content.split('\n')[line - 1]
      let current: Note | undefined = note
      for (let attempt = 1; current; attempt += 1) {
        const content = toggleTaskListLine(current.content, line, checked)
        if (content === null || content === current.content) return
        try {
          const change = { content, expectedVersion: current.version }
          return putCachedNote(queryClient, taskId, await client.app.updateTaskContextItem(taskId, note.id, change))
        } catch (err) {
          if (errorCodeOf(err) !== 'version_conflict' || attempt === mostAttempts) throw err
          current = await readNote({ client, queryClient }, taskId, note.id)
          // The line is another one now: nobody knows which box the person meant.
          if (!current || lineOf(current) !== lineOf(note)) throw err
        }
      }
    }
    return {
      pending,
      onToggle(line: number, checked: boolean) {
        setPending((before) => new Set(before).add(line))
        tick(line, checked)
          .catch((err: Error) => reportTaskFailure('taskAction.failed.saveNote', err))
          .finally(() => setPending((before) => before.difference(new Set([line]))))
      },
    }
  }, [client, queryClient, taskId, note, pending])
}
