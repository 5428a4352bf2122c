/*
 * Keeps each conversation as a file of JSON lines that grows only by appending. Opening one
 * replays its file, so the last folder and the last value of each option win, while updates are
 * read anew whenever they are asked for. A fork starts as a copy of the source's file under a new
 * id.
 */
import { randomUUID } from 'node:crypto'
import { appendFileSync, copyFileSync, existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readJsonLines } from './log.ts'

export type SessionUpdate = { sessionUpdate: string; [member: string]: unknown }

export interface UpdateParams {
  sessionId: string
  update: SessionUpdate
  _meta?: Record<string, unknown>
}

/** One conversation, in a file that any later process of the agent can go on with. */
export interface Conversation {
  id: string
  file: string
  cwd: string
  /** What the client set, by the option's id; the mode is kept under `mode`. */
  choices: Record<string, string | boolean>
  updates(): UpdateParams[]
  keep(params: UpdateParams): void
  choose(option: string, value: string | boolean): void
}

export interface ConversationStore {
  create(cwd: string): Conversation
  find(id: string): Conversation | null
  fork(source: Conversation, cwd: string): Conversation
  list(): Conversation[]
}

/** Updates of the conversation itself are kept without its id, so that a fork's are its own. */
type Entry =
  | { kind: 'opened'; cwd: string }
  | { kind: 'chosen'; option: string; value: string | boolean }
  | { kind: 'update'; params: Omit<UpdateParams, 'sessionId'> & { sessionId?: string } }

export function openConversations(folder: string): ConversationStore {
  // Only the last path part of an id counts, so `../../x` becomes `x.jsonl` in this folder.
  const fileOf = (id: string) => join(folder, `${basename(id)}.jsonl`)
  mkdirSync(folder, { recursive: true })

  const begin = (id: string, cwd: string): Conversation => {
    write(fileOf(id), { kind: 'opened', cwd })
    return openConversation(id, fileOf(id))
  }
  return {
    create: (cwd) => begin(randomUUID(), cwd),
    find: (id) => (existsSync(fileOf(id)) ? openConversation(id, fileOf(id)) : null),
    fork(source, cwd) {
      const id = randomUUID()
      copyFileSync(source.file, fileOf(id))
      // The new `opened` line lands after the copied ones, so on replay its folder replaces the
      // source's, while the copied choices and updates stay.
      return begin(id, cwd)
    },
    list: () => readdirSync(folder).map((file) => openConversation(basename(file, '.jsonl'), join(folder, file))),
  }
}

function openConversation(id: string, file: string): Conversation {
  const read = () => readJsonLines(file) as Entry[]
  const conversation: Conversation = {
    id,
    file,
    cwd: '',
    choices: {},
    // The id goes first, so an update that was kept with an id of its own overrides it. One kept
    // without gets the id of whichever conversation reads it, fork or source.
    updates: () => read().flatMap((entry) => (entry.kind === 'update' ? { sessionId: id, ...entry.params } : [])),
    keep({ sessionId, ...params }) {
      write(file, { kind: 'update', params: sessionId === id ? params : { sessionId, ...params } })
    },
    choose(option, value) {
      // Both must change: this object does not read its choices again, and another one opened for
      // the same id knows only the file.
      conversation.choices[option] = value
      write(file, { kind: 'chosen', option, value })
    },
  }
  for (const entry of read()) {
    if (entry.kind === 'opened') conversation.cwd = entry.cwd
    if (entry.kind === 'chosen') conversation.choices[entry.option] = entry.value
  }
  return conversation
}

function write(file: string, entry: Entry): void {
  appendFileSync(file, `${JSON.stringify(entry)}\n`)
}
