import { join, resolve } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, textOf, type JsonRecord } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { LastTurn, TranscriptPresence } from '../members/transcripts.ts'
import { openAgentDatabase } from '../shared/agent-database.ts'
import { promptTitleOf } from '../shared/prompt-title.ts'
import { folderForms, isSafeId, storedTitleOf } from '../shared/stored-files.ts'
import { errorStep, summariesFileName, transcriptPathIn } from './program.ts'
import { findProtobufValue } from './protobuf.ts'

const probedBytes = 64 * 1024
const requiredColumns = ['conversation_id', 'workspace_uris', 'last_modified_time', 'step_count']

function query<Answer>(path: string, read: (db: DatabaseSync) => Answer): Answer | 'absent' | 'unknown' {
  try {
    using db = openAgentDatabase(path)
    return read(db)
  } catch (err) {
    return isMissing(err) ? 'absent' : 'unknown'
  }
}

const queryConversation = <Answer>(dataFolder: string, id: string, read: (db: DatabaseSync) => Answer) =>
  isSafeId(id) ? query(join(dataFolder, 'conversations', `${id}.db`), read) : 'unknown'

export function probeConversation(dataFolder: string, id: string): TranscriptPresence {
  return queryConversation(dataFolder, id, (db) => {
    const meta = db.prepare('SELECT trajectory_id FROM trajectory_meta WHERE cascade_id = ?').get(id)
    const first = db.prepare('SELECT typeof(step_payload) AS type FROM steps ORDER BY idx LIMIT 1').get()
    return textOf(meta?.trajectory_id) && first?.type === 'blob' ? 'present' : 'unknown'
  })
}

/** How far the conversation has grown, and why its last step has failed. Null when that cannot be told. */
export function probeLastStep(dataFolder: string, id: string): LastTurn | null {
  const step = queryConversation(dataFolder, id, (db) =>
    db
      .prepare(
        'SELECT idx, step_type, substr(metadata, 1, ?1) AS metadata, substr(step_payload, 1, ?1) AS payload FROM steps ORDER BY idx DESC LIMIT 1',
      )
      .get(probedBytes),
  )
  if (step === 'absent' || step === undefined) return { lastStep: -1, failure: null, failureAt: null }
  if (step === 'unknown' || !Number.isInteger(step.idx)) return null
  const lastStep = step.idx as number
  if (step.step_type !== errorStep.type || !(step.payload instanceof Uint8Array))
    return { lastStep, failure: null, failureAt: null }
  const message = findProtobufValue(step.payload, errorStep.messageWay)
  const failure =
    (message instanceof Uint8Array && new TextDecoder().decode(message).trim()) || 'Antigravity reported an error.'
  const seconds = finiteNumberOf(findProtobufValue(step.metadata, errorStep.secondsWay))
  return { lastStep, failure, failureAt: seconds === undefined ? null : seconds * 1000 }
}

function foldersOf(uris: unknown): string[] {
  const listed = isText(uris) ? [parseJson(uris) ?? uris.split(/[\s,]+/)].flat() : []
  return listed.filter(isText).flatMap((uri) => {
    try {
      return resolve(fileURLToPath(uri))
    } catch {
      return []
    }
  })
}

/** Milliseconds of a stored time: a number counts seconds or milliseconds, a text without a zone is in UTC. */
function timeOf(value: unknown): number | undefined {
  if (typeof value === 'number' || typeof value === 'bigint') {
    return finiteNumberOf(new Date(Number(value) * (value < 1e11 ? 1000 : 1)).getTime())
  }
  const [, day, time, zone = 'Z'] =
    /^(\d{4}-\d\d-\d\d)[ T]([\d:.]+) ?(Z|[+-]\d\d:?\d\d)?/.exec(textOf(value) ?? '') ?? []
  return finiteNumberOf(Date.parse(`${day}T${time}${zone}`))
}

/** The stored summary of each conversation. Columns differ between versions; null when the summaries cannot be read. */
function readSummaries(dataFolder: string) {
  const rows = query(join(dataFolder, summariesFileName), (db): JsonRecord[] => {
    const columns = db
      .prepare('PRAGMA table_info(conversation_summaries)')
      .all()
      .map(({ name }) => name)
    if (!requiredColumns.every((name) => columns.includes(name))) return []
    const selected = [...requiredColumns, ...['title', 'preview'].filter((name) => columns.includes(name))]
    // The conversations of sub-agents are nobody's to continue.
    const condition = columns.includes('parent_conversation_id')
      ? `WHERE coalesce(parent_conversation_id, '') = ''`
      : ''
    const statement = db.prepare(`SELECT ${selected.join()} FROM conversation_summaries ${condition}`)
    // Otherwise one row with a number too large for JavaScript fails them all.
    statement.setReadBigInts(true)
    return statement.all()
  })
  if (rows === 'unknown') return null
  return (rows === 'absent' ? [] : rows).flatMap((row) => {
    const sessionId = textOf(row.conversation_id)
    const title = storedTitleOf(row.title) ?? promptTitleOf(row.preview)
    const facts = {
      folders: foldersOf(row.workspace_uris),
      lastActiveAt: timeOf(row.last_modified_time),
      hasSteps: Number(row.step_count) > 0,
    }
    return sessionId && isSafeId(sessionId) ? { sessionId, title, ...facts } : []
  })
}

function isIn(folder: string): (summary: { folders: string[] }) => boolean {
  const keys = folderForms(folder).map((form) => locationKey(form))
  return ({ folders }) => folders.some((one) => keys.includes(locationKey(one)))
}

/** The conversations, newest first; with a folder, only those that work in it. */
export function listConversations(dataFolder: string, folder?: string) {
  return (readSummaries(dataFolder) ?? [])
    .filter(folder === undefined ? () => true : isIn(folder))
    .flatMap(({ sessionId, title, folders: [cwd], lastActiveAt, hasSteps }) =>
      hasSteps && cwd && lastActiveAt !== undefined
        ? { sessionId, title, cwd, lastActiveAt, filePath: transcriptPathIn(dataFolder, sessionId) }
        : [],
    )
    .sort((a, b) => b.lastActiveAt - a.lastActiveAt)
}

/** The ids of a folder's conversations, also of those without a step yet. Undefined when they cannot be told. */
export const listConversationIds = (dataFolder: string, folder: string) =>
  readSummaries(dataFolder)
    ?.filter(isIn(folder))
    .map(({ sessionId }) => sessionId)
