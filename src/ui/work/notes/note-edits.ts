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

/** What a person has written into a note, until the back end has it. */
export interface NoteEdit {
  taskId: string
  /** The version that it was written over. */
  version: number
  text: string
}

type Edits = Readonly<Record<string, NoteEdit>>

export type SaveProblem =
  /** Somebody else has changed the note since. */
  | { kind: 'conflict' }
  /** Somebody else has deleted the note since. */
  | { kind: 'gone' }
  | { kind: 'failed'; message: string }

/** By the note's id. The browser keeps them, so no end of the page loses what was typed. */
export const noteEdits = createStoredValue<Edits>('note-edits', parseEdits)

/** By the note's id. */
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

/** Takes in what the note says with the person's last key. */
export function writeNoteText(taskId: string, note: Note, text: string): void {
  noteEdits.update(({ [note.id]: edit, ...others }) => {
    // Whoever takes back all that they typed has nothing to save, unless it is just being written into the note.
    const isAsRead = text === note.content && (!edit || edit.version === note.version)
    if (isAsRead && !saves.has(note.id)) return others
    return { ...others, [note.id]: { taskId, version: edit?.version ?? note.version, text } }
  })
}

export function dropNoteEdit(noteId: string): void {
  noteEdits.update(({ [noteId]: _dropped, ...others }) => others)
  setProblem(noteId, undefined)
}

/** The person lets go of what they typed, and can take it back. */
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
          // What was typed since gives way, and can be taken back in its turn.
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

/** The last save of each note: a later one waits, since it is made over the version that this one writes. */
const saves = new Map<string, Promise<SaveProblem | undefined>>()

/** Answers why the person's text is still only theirs; nothing once the note says it. */
export function saveNoteEdit(parts: SaveParts, noteId: string): Promise<SaveProblem | undefined> {
  const save = (saves.get(noteId) ?? Promise.resolve()).then(() => writeEdit(parts, noteId))
  saves.set(noteId, save)
  return save.finally(() => {
    if (saves.get(noteId) === save) saves.delete(noteId)
  })
}

/** By the note's id, texts whose saves got no answer. The note may say one of them all the same. */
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
      // Or only the name has changed since: nobody else's words are lost.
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

/** While somebody writes in a note, other pages leave its text alone. Answers the function that ends it. */
export function holdNoteEdit(noteId: string): () => void {
  const { promise, resolve } = Promise.withResolvers<void>()
  // Browsers have no locks for pages of an unsafe connection.
  void navigator.locks?.request(lockOf(noteId), { mode: 'shared' }, () => promise)
  return resolve
}

/** Saves what pages had not when they ended: agents and other devices would go on with the note as it was before. */
export async function saveLeftEdits(parts: SaveParts): Promise<void> {
  const save = (noteId: string) =>
    navigator.locks?.request(lockOf(noteId), { ifAvailable: true }, (lock) => lock && saveNoteEdit(parts, noteId))
  await Promise.all(Object.keys(noteEdits.read()).map(save))
}

/** Notes that are saved again as soon as the back end is back. */
const waiting = new Set<string>()

/** Whoever wrote in a tunnel has put the phone away by the time the line is back, and reads the note elsewhere. */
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

/** The note says `saved` now. What was typed meanwhile stays, over the new version. */
function settleEdit(noteId: string, saved: string, version: number): void {
  setProblem(noteId, undefined)
  unanswered.delete(noteId)
  noteEdits.update(({ [noteId]: edit, ...others }) =>
    !edit || edit.text === saved ? others : { ...others, [noteId]: { ...edit, version } },
  )
}

/** A note that was deleted at one version is back as the other. What was written over its last text still is. */
export function keepEditOfRestored(noteId: string, deletedAt: number, restored: number): void {
  setProblem(noteId, undefined)
  noteEdits.update((edits) => {
    const edit = edits[noteId]
    return edit?.version === deletedAt - 1 ? { ...edits, [noteId]: { ...edit, version: restored } } : edits
  })
}

/** What the person has typed takes the place of that version. */
function moveEdit(noteId: string, version: number): void {
  noteEdits.update((edits) => {
    const edit = edits[noteId]
    return edit ? { ...edits, [noteId]: { ...edit, version } } : edits
  })
}

/** The person has seen what the note says now, and wants their own text in its place. */
export function keepOwnText(parts: SaveParts, note: Note): Promise<SaveProblem | undefined> {
  moveEdit(note.id, note.version)
  return saveNoteEdit(parts, note.id)
}

export function putCachedNote(queryClient: QueryClient, taskId: string, note: TaskContextItemRecord): void {
  // Between a saved text that is settled and a note that still says the old one, an open editor would show that.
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

/** What the note says now. */
export async function readNote(
  { client, queryClient }: SaveParts,
  taskId: string,
  noteId: string,
): Promise<Note | undefined> {
  const { items } = await queryClient.fetchQuery({ ...taskContextQuery(client, taskId), staleTime: 0 })
  return items.find((item): item is Note => item.id === noteId && item.type === 'markdown')
}
