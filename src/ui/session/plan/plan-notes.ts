import { isRecord, recordOf } from '#common/json/read.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import type { PlanComment } from './plan-request.ts'

export interface PlanNote extends PlanComment {
  id: string
}

/** A person's comments on a plan and their changes to it, before they are sent. */
export interface PlanNotes {
  /** The plan that the person was reading. */
  presented: string
  /** The edited plan; null while nothing in it was changed. */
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

/** The notes of each session. The browser stores them, so that they outlive the page. */
const allNotes = createStoredValue('planNotes', (stored): Readonly<Record<string, PlanNotes>> =>
  Object.fromEntries(
    Object.entries(recordOf(stored) ?? {}).flatMap(([sessionId, value]) => {
      const notes = parseNotes(value)
      return notes ? [[sessionId, notes]] : []
    }),
  ),
)

/** Stores a session's notes; undefined deletes them. */
export const writePlanNotes = (sessionId: string, notes: PlanNotes | undefined): void =>
  allNotes.update(({ [sessionId]: _, ...others }) => (notes ? { ...others, [sessionId]: notes } : others))

export const readPlanNotes = (sessionId: string): PlanNotes | undefined => allNotes.read()[sessionId]
export const useAllPlanNotes = () => usePageValue(allNotes)
export const usePlanNotes = (sessionId: string): PlanNotes | undefined => useAllPlanNotes()[sessionId]
