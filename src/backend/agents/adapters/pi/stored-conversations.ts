/*
 * Finds the sessions that Pi keeps as `.jsonl` files and describes them as stored conversations.
 * File names only narrow the choice: the id and working folder come from the session header
 * inside, so each exported function reads it before it answers. One function gives the path of a
 * session, two list sessions for a folder or for all folders, and one looks a single session up by
 * id. A file whose header can't be read drops out without an error.
 */
import { join, resolve } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { createLineCursor, forEachLineInRange } from '#backend/foundation/files/line-cursor.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'
import type { ConversationStore, StoredConversation } from '../members/history.ts'
import {
  collectFrom,
  folderForms,
  isSafeId,
  latestOfEach,
  mostRecent,
  namesIn,
  statusOf,
} from '../shared/stored-files.ts'
import { candidateFolders, isSessionFolderName, piId as adapterId, sessionsRoot } from './home.ts'
import { readTitle } from './titles.ts'

/**
 * The header is read in steps of 4096 bytes, at most 64 of them (256 KiB), so a long conversation
 * isn't read whole for its id.
 */
const headerChunkBytes = 4096
const headerLimitBytes = 256 * 1024

interface SessionHeader {
  id: string
  cwd: string | null
}

/**
 * Null unless the line is a record of type `session` with an id that isn't empty. A missing folder
 * is no failure: it becomes a null `cwd`, which the callers judge differently.
 */
function parseHeader(line: string): SessionHeader | null {
  const entry = recordOf(parseJson(line))
  const id = entry?.type === 'session' ? textOf(entry.id) : undefined
  return id ? { id, cwd: textOf(entry!.cwd) ?? null } : null
}

async function readHeader(path: string): Promise<SessionHeader | null> {
  try {
    await using file = await openOutsideFile(path)
    const cursor = createLineCursor()
    let header: SessionHeader | null = null
    // The cursor outlives the rounds because a header may be longer than one chunk: one of 5000
    // bytes ends only in the second round.
    for (let start = 0; start < headerLimitBytes; start += headerChunkBytes) {
      // The first header wins; once it is set, `??=` doesn't parse further lines.
      const onLine = (line: string) => void (header ??= parseHeader(line))
      const options = { chunkBytes: headerChunkBytes }
      const { completed } = await forEachLineInRange(file, start, start + headerChunkBytes, cursor, onLine, options)
      // When the range isn't completed, the unfinished line in the cursor is the last chance, as
      // for a header with no line break after it.
      if (header || !completed) return header ?? parseHeader(cursor.partial)
    }
    return null
  } catch {
    return null
  }
}

export async function locateSession(sessionId: string, cwd: string, env: Environment): Promise<string | undefined> {
  if (!isSafeId(sessionId)) return undefined
  for (const { path: folder, isShared } of await candidateFolders(cwd, env)) {
    for (const name of await namesIn(folder)) {
      if (!name.endsWith(`_${sessionId}.jsonl`)) continue
      const header = await readHeader(join(folder, name))
      // The ending alone can mislead: for the id `b`, a file `x_a_b.jsonl` matches too, though its
      // header may say `a_b`.
      if (header?.id !== sessionId) continue
      // A shared folder holds sessions of several working folders, so there the header must name
      // this one, and a header without a folder is refused.
      if (!isShared || (header.cwd && folderForms(cwd).includes(resolve(header.cwd)))) return join(folder, name)
    }
  }
  return undefined
}

async function listSessionFiles(folder: string) {
  const names = (await namesIn(folder)).filter((name) => /_.+\.jsonl$/.test(name))
  return collectFrom(names, async (name) => {
    const filePath = join(folder, name)
    const status = await statusOf(filePath)
    return status?.isFile() ? { filePath, lastActiveAt: status.mtimeMs } : undefined
  })
}

const environmentsOf = (stores: readonly ConversationStore[]) =>
  stores.length > 0 ? stores.map(({ env }) => env) : [process.env as Environment]

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  const forms = folderForms(cwd)
  const candidates = await Promise.all(environmentsOf(stores).map((env) => candidateFolders(cwd, env)))
  const entries: StoredConversation[][] = []
  // Keyed by path, so a folder that several environments lead to is listed once.
  for (const [folder, isShared] of new Map(candidates.flat().map(({ path, isShared }) => [path, isShared]))) {
    const listed = collectFrom(await listSessionFiles(folder), async ({ filePath, lastActiveAt }) => {
      const header = await readHeader(filePath)
      // Without a folder in the header, only an unshared place vouches for the session. A folder
      // that is named must match even there, which `locateSession` doesn't ask.
      if (!header || (header.cwd === null ? isShared : !forms.includes(resolve(header.cwd)))) return undefined
      const title = await readTitle(filePath, false)
      return { adapterId, sessionId: header.id, title, lastActiveAt, cwd: header.cwd ?? cwd, accountId: null }
    })
    entries.push(await listed)
  }
  return latestOfEach(entries.flat())
}

async function listAllSessionFiles(stores: readonly ConversationStore[]) {
  const files = []
  // Environments with the same root are read once. The root itself is searched along with its
  // session folders.
  for (const root of new Set(await Promise.all(environmentsOf(stores).map(sessionsRoot)))) {
    const folders = (await namesIn(root)).filter(isSessionFolderName).map((name) => join(root, name))
    files.push(await collectFrom([root, ...folders], listSessionFiles))
  }
  return files.flat(2)
}

export async function listExternalSessionsShallow(
  stores: readonly ConversationStore[],
  limits: { sinceMs: number; cap: number },
) {
  // The limits apply before any header is opened, which keeps this cheap. Files without a header
  // or folder drop out afterwards, so fewer than `cap` may remain.
  return collectFrom(mostRecent(await listAllSessionFiles(stores), limits), async (file) => {
    const header = await readHeader(file.filePath)
    return header?.cwd ? { adapterId, sessionId: header.id, ...file, cwd: header.cwd, accountId: null } : undefined
  })
}

export async function findExternalSession(sessionId: string, stores: readonly ConversationStore[], folder?: string) {
  const files = (await listAllSessionFiles(stores)).filter(({ filePath }) => filePath.endsWith(`_${sessionId}.jsonl`))
  const found = await collectFrom(files, async ({ filePath, lastActiveAt }) => {
    const header = await readHeader(filePath)
    // False for another id and undefined when neither the header nor the caller names a folder;
    // both drop the file.
    const cwd = header?.id === sessionId && (header.cwd ?? folder)
    if (!cwd) return undefined
    return { adapterId, sessionId, title: await readTitle(filePath, true), lastActiveAt, cwd, accountId: null }
  })
  return latestOfEach(found)[0]
}
