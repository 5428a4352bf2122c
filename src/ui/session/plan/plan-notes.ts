import { isRecord, parseJson, recordOf } from '#common/json/read.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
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

const storageKey = 'orvane.planNotes'
/** Sessions whose notes are kept; the oldest goes. */
const maxSessions = 20

type AllNotes = Readonly<Record<string, PlanNotes>>

function parseNotes(value: unknown): PlanNotes | undefined {
  const { presented, edited, comments } = recordOf(value) ?? {}
  const isNote = (note: unknown): note is PlanNote =>
    isRecord(note) && [note.id, note.quote, note.body].every((member) => typeof member === 'string')
  if (typeof presented !== 'string' || (edited !== null && typeof edited !== 'string')) return undefined
  return Array.isArray(comments) && comments.every(isNote) ? { presented, edited, comments } : undefined
}

function readAll(): AllNotes {
  const stored = Object.entries(recordOf(parseJson(localStorage.getItem(storageKey) ?? '')) ?? {})
  return Object.fromEntries(
    stored.flatMap(([sessionId, value]) => {
      const notes = parseNotes(value)
      return notes ? [[sessionId, notes]] : []
    }),
  )
}

const allNotes = createPageValue(readAll())

/** By session. They outlive the pane and the page. `undefined` forgets them. */
export function writePlanNotes(sessionId: string, notes: PlanNotes | undefined): void {
  // Another window may have written in the meantime.
  const { [sessionId]: _, ...others } = readAll()
  const kept = Object.entries(others).slice(1 - maxSessions)
  const next = Object.fromEntries([...kept, ...(notes ? [[sessionId, notes] as const] : [])])
  allNotes.set(next)
  localStorage.setItem(storageKey, JSON.stringify(next))
}

export const usePlanNotes = (sessionId: string): PlanNotes | undefined => usePageValue(allNotes)[sessionId]
