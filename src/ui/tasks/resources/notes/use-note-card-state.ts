import { useRef, useState, type RefObject } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import { noteEdits, saveProblems, type Note, type NoteEdit, type SaveProblem } from '#ui/work/notes/note-edits.ts'

/** Where the caret stands when the editor opens. */
export type NoteOpening = { at: 'end' } | { at: 'line'; line: number }

export interface NoteCardState {
  /** The note is the task's prompt. */
  isPrompt: boolean
  editing: boolean
  setEditing: (editing: boolean, opening?: NoteOpening) => void
  /** What was typed and not saved yet. */
  edit: NoteEdit | undefined
  problem: SaveProblem | undefined
  /** The button that opens the editor gets the focus back. */
  editRef: RefObject<HTMLButtonElement | null>
  /** Null while the note is read. */
  opening: NoteOpening | null
  /** The editor takes the focus, for the person asked for it. */
  focusOnOpen: boolean
}

/** Whether a note is read or edited. With text that is still to be saved it opens as it was left. */
export function useNoteCardState(note: Note): NoteCardState {
  const edit = usePageValue(noteEdits)[note.id]
  const problem = usePageValue(saveProblems).get(note.id)
  const [opening, setOpening] = useState<NoteOpening | null>(edit ? { at: 'end' } : null)
  const [focusOnOpen, setFocusOnOpen] = useState(false)
  const editRef = useRef<HTMLButtonElement>(null)
  return {
    isPrompt: note.origin === 'prompt',
    editing: opening !== null,
    setEditing(editing, at = { at: 'end' }) {
      setOpening(editing ? at : null)
      setFocusOnOpen(editing)
    },
    edit,
    problem,
    editRef,
    opening,
    focusOnOpen,
  }
}
