/*
 * Lists and finds the conversations that the program has stored in each account's config folder.
 * Files are first picked by name and status, which is cheap, and only then opened for a title or
 * working folder, a few at a time within one listing. `readHead` bounds how much is read to learn
 * the working folder or to spot a one-shot script. Files that vanish or can't be read are mostly
 * skipped, so one of them doesn't spoil a list.
 */
import { join } from 'node:path'
import { textOf, type JsonRecord } from '#common/json/read.ts'
import type {
  ConversationStore,
  RecentTranscript,
  StoredConversation,
} from '#backend/agents/adapters/members/history.ts'
import { namesIn, statusOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { claudeCodeId as adapterId, claudeConfigDir } from '../home.ts'
import { idOfFile, locateInRoot, projectFolder } from './locate.ts'
import { isUserPrompt, parseRecord } from './records.ts'
import { readTranscriptTitle } from './titles.ts'

const cwdSearchBytes = 1_048_576
const cwdSearchLines = 200
/**
 * Also the size from which a file no longer counts as one-shot, because its end would go unread.
 */
const oneShotBytes = 16_777_216
const readsAtOnce = 8

/** The records at the start of a file, one for each line; undefined for a line that is none. */
async function* readHead(path: string, bytes: number): AsyncGenerator<JsonRecord | undefined> {
  // Closes the file also when the consumer leaves its loop early. The stream therefore must not
  // close it, hence `autoClose: false`.
  await using file = await openOutsideFile(path)
  // `end` is inclusive, so `bytes - 1` reads exactly `bytes`.
  const chunks = file.createReadStream({ encoding: 'utf8', start: 0, end: bytes - 1, autoClose: false })
  let rest = ''
  for await (const chunk of chunks as AsyncIterable<string>) {
    const lines = chunk.split('\n')
    // A chunk can end within a line. Its last piece waits in `rest` for the next chunk: `ab\ncd`
    // and then `e\n` give the lines `ab` and `cde`.
    lines[0] = rest + lines[0]!
    rest = lines.pop()!
    for (const line of lines) yield parseRecord(line)
  }
  // The last line may lack a line break, or be cut by the limit; a cut one doesn't parse and comes
  // out as undefined.
  yield parseRecord(rest)
}

export async function readTranscriptCwd(path: string): Promise<string | null> {
  let lines = 0
  try {
    for await (const record of readHead(path, cwdSearchBytes)) {
      const cwd = textOf(record?.cwd)
      // Lines without a folder count towards the limit, also those that are no record.
      if (cwd || ++lines >= cwdSearchLines) return cwd ?? null
    }
    return null
  } catch {
    return null
  }
}

/** Whether a script asked one thing and left: nobody would look for that among their conversations. */
export async function isOneShotSdkTranscript(path: string): Promise<boolean> {
  let entrypoint: string | undefined
  let prompts = 0
  try {
    for await (const record of readHead(path, oneShotBytes)) {
      // The first entrypoint found decides for the whole file.
      entrypoint ??= textOf(record?.entrypoint)
      if (entrypoint && !entrypoint.startsWith('sdk-')) return false
      // The second prompt settles it, so the rest isn't read.
      if (record && isUserPrompt(record) && ++prompts > 1) return false
    }
  } catch {
    return false
  }
  // Exactly one prompt counts only if the whole file was seen, which a size below the limit shows.
  // A file that is gone by now counts as infinitely large, and so gives false.
  return entrypoint !== undefined && prompts === 1 && ((await statusOf(path))?.size ?? Infinity) < oneShotBytes
}

/**
 * Whether a file is a conversation. Earlier versions kept what each subagent did beside the conversations, and can't
 * resume that.
 */
const isConversation = (name: string) => name.endsWith('.jsonl') && !name.startsWith('agent-')

/**
 * Names are filtered before any status is asked for.
 */
async function listTranscriptFiles(folder: string, includes: (id: string) => boolean = () => true) {
  const names = (await namesIn(folder)).filter((name) => isConversation(name) && includes(idOfFile(name)))
  const files = names.map(async (name) => {
    const filePath = join(folder, name)
    const status = await statusOf(filePath)
    return status?.isFile() ? [{ sessionId: idOfFile(name), filePath, lastActiveAt: status.mtimeMs, status }] : []
  })
  return (await Promise.all(files)).flat()
}

async function readFewAtOnce<Item, Result>(items: Item[], read: (item: Item) => Promise<Result>): Promise<Result[]> {
  const results: Result[] = []
  // All readers draw from this one iterator, so each item is read once and a slow one holds up
  // only its own reader. Storing by index keeps the order of `items`, whichever read ends first.
  const waiting = items.entries()
  const reader = async () => {
    for (const [index, item] of waiting) results[index] = await read(item)
  }
  await Promise.all(Array.from({ length: readsAtOnce }, reader))
  return results
}

export async function listFolderSessions(
  root: string,
  accountId: string | null,
  cwd: string,
  includeSessionId?: (id: string) => boolean,
): Promise<StoredConversation[]> {
  const files = await listTranscriptFiles(projectFolder(root, cwd), includeSessionId)
  return readFewAtOnce(files, async ({ filePath, sessionId, lastActiveAt, status }) => {
    // Hands on the status that the listing has already taken.
    const title = await readTranscriptTitle(filePath, undefined, undefined, status)
    return { adapterId, sessionId, lastActiveAt, title, cwd, accountId }
  })
}

export async function listExternalSessions(cwd: string, stores: readonly ConversationStore[]) {
  const lists = stores.map(({ env, accountId }) => listFolderSessions(claudeConfigDir(env), accountId, cwd))
  return (await Promise.all(lists)).flat()
}

/** The conversations of a folder, newest first and without titles. */
export async function listExternalSessionsShallow(
  stores: readonly ConversationStore[],
  { sinceMs, cap }: { sinceMs: number; cap: number },
): Promise<(RecentTranscript & StoredConversation)[]> {
  const recent = []
  for (const { env, accountId } of stores) {
    const projects = join(claudeConfigDir(env), 'projects')
    const folders = await readFewAtOnce(await namesIn(projects), (name) => listTranscriptFiles(join(projects, name)))
    for (const { status: _, ...file } of folders.flat())
      if (file.lastActiveAt >= sinceMs) recent.push({ adapterId, ...file, accountId })
  }
  // Takes twice `cap`, as files without a known working folder drop out below. The result can thus
  // hold more than `cap` entries, up to double.
  const newest = recent.toSorted((a, b) => b.lastActiveAt - a.lastActiveAt).slice(0, 2 * cap)
  const entries = await readFewAtOnce(newest, async (file) => {
    const cwd = await readTranscriptCwd(file.filePath)
    return cwd === null ? [] : [{ ...file, cwd }]
  })
  return entries.flat()
}

export async function findExternalSession(
  sessionId: string,
  stores: readonly ConversationStore[],
  folder?: string,
): Promise<StoredConversation | undefined> {
  // The order of the stores decides. A file without a readable working folder or status is passed
  // over, and the next store is tried.
  for (const { env, accountId } of stores) {
    const path = await locateInRoot(sessionId, claudeConfigDir(env), folder)
    if (!path) continue
    const [cwd, status, title] = await Promise.all([readTranscriptCwd(path), statusOf(path), readTranscriptTitle(path)])
    if (cwd && status) return { adapterId, sessionId, title, lastActiveAt: status.mtimeMs, cwd, accountId }
  }
  return undefined
}
