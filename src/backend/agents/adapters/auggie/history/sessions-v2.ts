import type { FileHandle } from 'node:fs/promises'
import { isRecord, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { promptTitleOf } from '#backend/agents/adapters/shared/prompt-title.ts'
import { storedTitleOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { messageChunk, textsOf, userChunk } from '#backend/agents/adapters/shared/transcript-updates.ts'
import { readBoundBytes, readTextChunks, versionOfFile } from './chunks.ts'

const chunkBytes = 65_536
const longestLineBytes = 8 * 1024 * 1024
const mostEntries = 100_000

const messageOf = (entry: unknown) =>
  recordOf(entry)?.type === 'message' ? recordOf(recordOf(entry)?.message) : undefined
const textOfEntry = (entry: unknown) => textsOf(messageOf(entry)?.content).join('\n')

export function translateV2Entry(entry: unknown): SessionUpdate[] {
  const role = messageOf(entry)?.role
  return role === 'user' ? userChunk(textOfEntry(entry)) : role === 'assistant' ? messageChunk(textOfEntry(entry)) : []
}

/** In the mode `metadata` a file may have any size, and the entries of `branch` hold only what links them. */
export async function readV2File(file: FileHandle, size: number, mode: 'preview' | 'metadata') {
  const isPreview = mode === 'preview'
  if (isPreview && size > readBoundBytes) throw new Error('History exceeds read bound')
  const entries: { entry: JsonRecord; title: string | null }[] = []
  let name: string | null = null
  const isTooLong = (line: string) =>
    isPreview && line.length * 3 > longestLineBytes && Buffer.byteLength(line) > longestLineBytes
  const take = (line: string) => {
    if (line.trim() === '') return
    if (isTooLong(line) || (isPreview && entries.length >= mostEntries)) throw new Error('History exceeds entry bound')
    const entry: unknown = JSON.parse(line)
    if (!isRecord(entry)) throw new Error('Invalid history entry')
    if (entry.type === 'session_info') name = storedTitleOf(entry.name)
    const isKeptWhole = isPreview || entries.length === 0
    entries.push({
      entry: isKeptWhole ? entry : { id: entry.id, parentId: entry.parentId },
      title: promptTitleOf(textOfEntry(entry)),
    })
  }
  let unfinished = ''
  const isWhole = await readTextChunks(file, size, chunkBytes, (text) => {
    const [first, ...others] = text.split('\n')
    const lines = [unfinished + first, ...others]
    unfinished = lines.pop()!
    lines.forEach(take)
    if (isTooLong(unfinished)) throw new Error('History exceeds line bound')
  })
  if (!isWhole) throw new Error('Incomplete history')
  take(unfinished)

  const header = entries.shift()?.entry
  const [id, cwd] = [textOf(header?.id), textOf(header?.cwd)]
  if (!id || !cwd) throw new Error('Invalid history entry')
  // Entries form a tree, and the conversation is the way to the one that was written last.
  const byId = new Map(entries.map((kept) => [kept.entry.id, kept]))
  const way = new Set<(typeof entries)[number]>()
  for (let at = entries.at(-1); at && !way.has(at); at = byId.get(at.entry.parentId ?? null)) way.add(at)
  const branch = [...way].reverse()
  const title: string | null = name ?? branch.find((kept) => kept.title)?.title ?? null
  return { id, cwd, title, branch: branch.map(({ entry }) => entry) }
}

/** `identity` is the same for all names of one file. */
export async function readV2Metadata(file: FileHandle, size: number) {
  const version = await versionOfFile(file)
  const { id, cwd, title } = await readV2File(file, size, 'metadata')
  if (version !== (await versionOfFile(file))) throw new Error('History changed during identity read')
  return { id, cwd, title, identity: version.split(':', 2).join(':') }
}
