import { isRecord, recordOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import type { PlanComment } from './plan-request.ts'

export interface PlanNote extends PlanComment {
  id: string
}

/** What the person has to say to a plan, and hasn't sent yet. */
export interface PlanNotes {
  /** The plan that they read. */
  presented: string
  /** Null while they have changed nothing in it. */
  edited: string | null
  comments: readonly PlanNote[]
}

function parseNotes(value: unknown): PlanNotes | undefined {
  const { presented, edited, comments } = recordOf(value) ?? {}
  const isNote = (note: unknown): note is PlanNote =>
    isRecord(note) && [note.id, note.quote, note.body].every((member) => typeof member === 'string')
  if (typeof presented !== 'string' || (edited !== null && typeof edited !== 'string')) return undefined
  return Array.isArray(comments) && comments.every(isNote) ? { presented, edited, comments } : undefined
}

/** By session. They outlive the pane and the page. */
const allNotes = createStoredValue('planNotes', (stored): Readonly<Record<string, PlanNotes>> =>
  Object.fromEntries(
    Object.entries(recordOf(stored) ?? {}).flatMap(([sessionId, value]) => {
      const notes = parseNotes(value)
      return notes ? [[sessionId, notes]] : []
    }),
  ),
)

/** `undefined` forgets them. */
export const writePlanNotes = (sessionId: string, notes: PlanNotes | undefined): void =>
  allNotes.update(({ [sessionId]: _, ...others }) => (notes ? { ...others, [sessionId]: notes } : others))

export const readPlanNotes = (sessionId: string): PlanNotes | undefined => allNotes.read()[sessionId]
export const useAllPlanNotes = () => usePageValue(allNotes)
export const usePlanNotes = (sessionId: string): PlanNotes | undefined => useAllPlanNotes()[sessionId]
