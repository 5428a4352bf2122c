import type { QueryClient } from '@tanstack/react-query'
import { recordOf } from '#common/json/read.ts'
import type { TaskContextItemRecord } from '#common/tasks/task-resources.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { changeCacheAtOnce } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { taskContextQuery, taskNoteRevisionQuery } from '../tasks/notes.ts'

export type Note = Extract<TaskContextItemRecord, { type: 'markdown' }>

/** A person's changes to a note that the back end doesn't have yet. */
export interface NoteEdit {
  taskId: string
  /** The version of the note on which the changes are based. */
  version: number
  text: string
}

type Edits = Readonly<Record<string, NoteEdit>>

export type SaveProblem =
  /** Somebody else has changed the note since that version. */
  | { kind: 'conflict' }
  /** Somebody else has deleted the note since. */
  | { kind: 'gone' }
  | { kind: 'failed'; message: string }

/** Unsaved changes, by the note's id. The browser stores them, so that they survive the page. */
export const noteEdits = createStoredValue<Edits>('note-edits', parseEdits)

/** Why a note's changes couldn't be saved, by the note's id. */
export const saveProblems = createPageValue<ReadonlyMap<string, SaveProblem>>(new Map())

function parseEdits(stored: unknown): Edits {
  const entries = Object.entries(recordOf(stored) ?? {}).flatMap(([noteId, value]): [string, NoteEdit][] => {
    const { taskId, version, text } = recordOf(value) ?? {}
    const isEdit = typeof taskId === 'string' && typeof version === 'number' && typeof text === 'string'
    return isEdit ? [[noteId, { taskId, version, text }]] : []
  })
  return Object.fromEntries(entries)
}

function setProblem(noteId: string, problem: SaveProblem | undefined): void {
  const before = saveProblems.read()
  if (!problem && !before.has(noteId)) return
  const next = new Map(before)
  if (problem) next.set(noteId, problem)
  else next.delete(noteId)
  saveProblems.set(next)
}

/** Stores the text of a note after each key. */
export function writeNoteText(taskId: string, note: Note, text: string): void {
  noteEdits.update(({ [note.id]: edit, ...others }) => {
    // A text that is as it was read needs no saving, unless a save of the earlier text is under way.
    const isAsRead = text === note.content && (!edit || edit.version === note.version)
    if (isAsRead && !saves.has(note.id)) return others
    return { ...others, [note.id]: { taskId, version: edit?.version ?? note.version, text } }
  })
}

export function dropNoteEdit(noteId: string): void {
  noteEdits.update(({ [noteId]: _dropped, ...others }) => others)
  setProblem(noteId, undefined)
}

/** Drops the unsaved changes, and offers to undo that. */
export function discardNoteEdit(t: Translator, noteId: string): void {
  const edit = noteEdits.read()[noteId]
  const problem = saveProblems.read().get(noteId)
  dropNoteEdit(noteId)
  if (!edit) return
  toast.info({
    title: t('taskDetail.note.discarded'),
    actions: [
      {
        label: t('common.undo'),
        effect: 'in-place',
        onClick() {
          // Text that was typed since is discarded in its turn, with an undo of its own.
          discardNoteEdit(t, noteId)
          noteEdits.update((edits) => ({ ...edits, [noteId]: edit }))
          setProblem(noteId, problem)
        },
      },
    ],
  })
}

interface SaveParts {
  client: Pick<BackendClient, 'app' | 'events'>
  queryClient: QueryClient
}

/** The last save of each note. The next one waits for it, because it is based on the version that this one writes. */
const saves = new Map<string, Promise<SaveProblem | undefined>>()

/** Saves a note's changes. Answers why they couldn't be saved, or undefined when they are. */
export function saveNoteEdit(parts: SaveParts, noteId: string): Promise<SaveProblem | undefined> {
  const save = (saves.get(noteId) ?? Promise.resolve()).then(() => writeEdit(parts, noteId))
  saves.set(noteId, save)
  return save.finally(() => {
    if (saves.get(noteId) === save) saves.delete(noteId)
  })
}

/** Texts whose save got no answer, by the note's id. One of them may have been saved all the same. */
const unanswered = new Map<string, Set<string>>()

async function writeEdit({ client, queryClient }: SaveParts, noteId: string): Promise<SaveProblem | undefined> {
  const edit = noteEdits.read()[noteId]
  if (!edit) return undefined
  const { taskId, version: expectedVersion, text } = edit
  try {
    const saved = await client.app.updateTaskContextItem(taskId, noteId, { content: text, expectedVersion })
    putCachedNote(queryClient, taskId, saved)
    settleEdit(noteId, text, saved.version)
    return undefined
  } catch (err) {
    const isConflict = errorCodeOf(err) === 'version_conflict'
    const current = isConflict ? await readNote({ client, queryClient }, taskId, noteId) : undefined
    if (current?.content === text) {
      settleEdit(noteId, text, current.version)
      return undefined
    }
    if (current && current.version > expectedVersion) {
      const known = taskNoteRevisionQuery(client, { taskId, noteId }, expectedVersion)
      const isOwnText = unanswered.get(noteId)?.has(current.content)
      // If the content is the same and only the note's name has changed, nobody else's words are lost either.
      if (isOwnText || (await queryClient.fetchQuery(known))?.content === current.content) {
        moveEdit(noteId, current.version)
        return writeEdit({ client, queryClient }, noteId)
      }
    }
    const problem = problemOf(err)
    setProblem(noteId, problem)
    if (problem.kind === 'failed') {
      unanswered.getOrInsertComputed(noteId, () => new Set()).add(text)
      saveOnReconnect({ client, queryClient }, noteId)
    }
    return problem
  }
}

const lockOf = (noteId: string) => `orvane-note:${noteId}`

/** Keeps other pages from saving this note while somebody writes in it here. The answered function ends that. */
export function holdNoteEdit(noteId: string): () => void {
  const { promise, resolve } = Promise.withResolvers<void>()
  // Pages of an unsafe connection have no locks.
  void navigator.locks?.request(lockOf(noteId), { mode: 'shared' }, () => promise)
  return resolve
}

/** Saves changes that earlier pages left unsaved. Otherwise agents and other devices would go on with the old text. */
export async function saveLeftEdits(parts: SaveParts): Promise<void> {
  const save = (noteId: string) =>
    navigator.locks?.request(lockOf(noteId), { ifAvailable: true }, (lock) => lock && saveNoteEdit(parts, noteId))
  await Promise.all(Object.keys(noteEdits.read()).map(save))
}

/** Notes that are saved again when the connection is back. */
const waiting = new Set<string>()

/** Saves a note when the connection is back. Nobody may look at it here by then, as when a phone was put away. */
function saveOnReconnect(parts: SaveParts, noteId: string): void {
  if (waiting.has(noteId)) return
  waiting.add(noteId)
  const stop = parts.client.events.onReconnect?.(() => {
    stop?.()
    waiting.delete(noteId)
    void saveNoteEdit(parts, noteId)
  })
}

function problemOf(err: unknown): SaveProblem {
  const code = errorCodeOf(err)
  if (code === 'version_conflict') return { kind: 'conflict' }
  return code === 'task_context_item_not_found' ? { kind: 'gone' } : { kind: 'failed', message: errorMessage(err) }
}

/** The back end has saved this text. What was typed since stays unsaved, now based on the new version. */
function settleEdit(noteId: string, saved: string, version: number): void {
  setProblem(noteId, undefined)
  unanswered.delete(noteId)
  noteEdits.update(({ [noteId]: edit, ...others }) =>
    !edit || edit.text === saved ? others : { ...others, [noteId]: { ...edit, version } },
  )
}

/** A deleted note was restored under a new version. Unsaved changes to its last text are now based on that version. */
export function keepEditOfRestored(noteId: string, deletedAt: number, restored: number): void {
  setProblem(noteId, undefined)
  noteEdits.update((edits) => {
    const edit = edits[noteId]
    return edit?.version === deletedAt - 1 ? { ...edits, [noteId]: { ...edit, version: restored } } : edits
  })
}

/** Bases the unsaved changes on another version, so that saving them replaces that one. */
function moveEdit(noteId: string, version: number): void {
  noteEdits.update((edits) => {
    const edit = edits[noteId]
    return edit ? { ...edits, [noteId]: { ...edit, version } } : edits
  })
}

/** Replaces the note's current text by the unsaved changes, after the person has seen both. */
export function keepOwnText(parts: SaveParts, note: Note): Promise<SaveProblem | undefined> {
  moveEdit(note.id, note.version)
  return saveNoteEdit(parts, note.id)
}

export function putCachedNote(queryClient: QueryClient, taskId: string, note: TaskContextItemRecord): void {
  // Changed at once: between a settled edit and the note's new text, an open editor would show the old one.
  changeCacheAtOnce(() =>
    queryClient.setQueryData<{ items: TaskContextItemRecord[] }>(
      queryKeys.taskContext(taskId),
      (context) =>
        context && {
          items: context.items.map((item) => (item.id === note.id && item.version <= note.version ? note : item)),
        },
    ),
  )
}

/** Reads the note afresh. */
export async function readNote(
  { client, queryClient }: SaveParts,
  taskId: string,
  noteId: string,
): Promise<Note | undefined> {
  const { items } = await queryClient.fetchQuery({ ...taskContextQuery(client, taskId), staleTime: 0 })
  return items.find((item): item is Note => item.id === noteId && item.type === 'markdown')
}
