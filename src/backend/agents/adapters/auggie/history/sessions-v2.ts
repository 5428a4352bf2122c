import type { FileHandle } from 'node:fs/promises'
import { isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { promptTitleOf } from '#backend/agents/adapters/shared/prompt-title.ts'
import { storedTitleOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { messageChunk, textsOf, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { readTextChunks, versionOfFile } from './chunks.ts'

const chunkBytes = 65_536

const messageOf = (entry: unknown) =>
  recordOf(entry)?.type === 'message' ? recordOf(recordOf(entry)?.message) : undefined
const textOfEntry = (entry: unknown) => textsOf(messageOf(entry)?.content).join('\n')

export function translateV2Entry(entry: unknown): SessionUpdate[] {
  const role = messageOf(entry)?.role
  return role === 'user' ? userChunk(textOfEntry(entry)) : role === 'assistant' ? messageChunk(textOfEntry(entry)) : []
}

/** Reads a history file. It may have any size, so only what links its entries is kept of them. */
async function readV2File(file: FileHandle, size: number) {
  const entries: { id: unknown; parentId: unknown; title: string | null }[] = []
  let header: JsonRecord | undefined
  let name: string | null = null
  const take = (line: string) => {
    if (line.trim() === '') return
    const entry: unknown = JSON.parse(line)
    if (!isRecord(entry)) throw new Error('Invalid history entry')
    if (entry.type === 'session_info') name = storedTitleOf(entry.name)
    if (header) entries.push({ id: entry.id, parentId: entry.parentId, title: promptTitleOf(textOfEntry(entry)) })
    else header = entry
  }
  let unfinished = ''
  const isWhole = await readTextChunks(file, size, chunkBytes, (text) => {
    const [first, ...others] = text.split('\n')
    const lines = [unfinished + first, ...others]
    unfinished = lines.pop()!
    lines.forEach(take)
  })
  if (!isWhole) throw new Error('Incomplete history')
  take(unfinished)

  const [id, cwd] = [textOf(header?.id), textOf(header?.cwd)]
  if (!id || !cwd) throw new Error('Invalid history entry')
  // Entries form a tree, and the conversation is the way to the one that was written last.
  const byId = new Map(entries.map((entry) => [entry.id, entry]))
  const way = new Set<(typeof entries)[number]>()
  for (let at = entries.at(-1); at && !way.has(at); at = byId.get(at.parentId ?? null)) way.add(at)
  const title: string | null = name ?? [...way].reverse().find((entry) => entry.title)?.title ?? null
  return { id, cwd, title }
}

/** What a listing shows of a history file. `identity` is the same for all names of one file. */
export async function readV2Metadata(file: FileHandle, size: number) {
  const version = await versionOfFile(file)
  const { id, cwd, title } = await readV2File(file, size)
  if (version !== (await versionOfFile(file))) throw new Error('History changed during identity read')
  return { id, cwd, title, identity: version.split(':', 2).join(':') }
}
