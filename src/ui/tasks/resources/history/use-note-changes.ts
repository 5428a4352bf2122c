/*
 * Works out what a range of note versions changed, and who last ticked or unticked each box within
 * it. The history only picks which versions to ask for; their text comes from one query per
 * version. collectRevisions merges the answers oldest first, and both results rest on that order:
 * the rows compare the two ends, while findTickers walks the neighbouring pairs between them.
 */
import { useQueries, type UseQueryResult } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { NoteRevision } from '#common/tasks/notes.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskNoteRevisionQuery } from '#ui/work/tasks/notes.ts'
import { displayActor, type DisplayActor, type RevisionRange, type SessionNames } from './actors.ts'
import { noteChangeRows, type ChangeRow } from './change-rows.ts'

interface NoteChanges {
  rows: readonly ChangeRow[]
  /** Who has ticked a row, by its item. */
  tickedBy: ReadonlyMap<string, DisplayActor>
  isPending: boolean
  error: Error | null
}

/** What some revisions of a note have changed together. */
export function useNoteChanges(
  note: { taskId: string; noteId: string },
  history: readonly NoteRevision[],
  { from, to }: RevisionRange,
  names: SessionNames,
): NoteChanges {
  const client = useBackendClient()
  // The newest first: the one before the range is what its first revision was made from.
  const before = history.find(({ version }) => version < from)
  // With versions 6 to 1 in the history and a range of 3 to 5, this asks for 5, 4, 3 and then 2,
  // the text that version 3 started from.
  const compared = [...history.filter(({ version }) => version >= from && version <= to), ...(before ? [before] : [])]
  const { revisions, isPending, error } = useQueries({
    queries: compared.map(({ version }) => taskNoteRevisionQuery(client, note, version)),
    combine: collectRevisions,
  })
  const isFirst = before === undefined
  const changes = useMemo(() => {
    // With nothing before the range, the comparison starts from empty text, not from the first
    // revision, whose own content would otherwise not show as a change.
    const start = isFirst ? '' : revisions[0]?.content
    return {
      rows: noteChangeRows(start ?? '', revisions.at(-1)?.content ?? ''),
      tickedBy: findTickers(revisions, names),
    }
  }, [revisions, isFirst, names])
  return { ...changes, isPending, error }
}

/** The oldest first. */
const collectRevisions = (answers: UseQueryResult<NoteRevision | null>[]) => ({
  revisions: answers.flatMap(({ data }) => (data ? [data] : [])).toSorted((a, b) => a.version - b.version),
  isPending: answers.some((answer) => answer.isPending),
  error: answers.find((answer) => answer.error)?.error ?? null,
})

/** Who had the last word on each box. */
function findTickers(revisions: readonly NoteRevision[], names: SessionNames): Map<string, DisplayActor> {
  const tickedBy = new Map<string, DisplayActor>()
  revisions.forEach((revision, index) => {
    const previous = revisions[index - 1]
    if (!previous) return
    for (const row of noteChangeRows(previous.content, revision.content)) {
      // Pairs come oldest first, so a later tick or untick of the same item replaces the earlier
      // actor.
      if (row.kind === 'ticked' || row.kind === 'unticked') tickedBy.set(row.item, displayActor(revision, names))
    }
  })
  return tickedBy
}
