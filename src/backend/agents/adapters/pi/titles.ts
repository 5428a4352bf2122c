import type { FileHandle } from 'node:fs/promises'
import { isTextOrNull } from '#common/json/checks.ts'
import { isRecord, parseJson, recordOf } from '#common/json/read.ts'
import { createLineCursor, forEachLineInRange } from '#backend/foundation/files/line-cursor.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { FoldFactory } from '../members/transcripts.ts'
import { promptTitleOf } from '../shared/prompt-title.ts'
import { storedTitleOf } from '../shared/stored-files.ts'
import { textsOf } from '../shared/transcript-updates.ts'

// The system prompt stands before the first message, and can be long.
const headBytes = 256 * 1024
const tailBytes = 64 * 1024
const mostRemembered = 2000

/** How far each file was searched for its name, by path. */
const searched = new Map<string, { inode: number; offset: number; name: string | null }>()

export const forgetTitles = () => searched.clear()

const nameIn = (entry: unknown) => (isRecord(entry) && entry.type === 'session_info' ? storedTitleOf(entry.name) : null)

function promptIn(entry: unknown): string | null {
  const message = isRecord(entry) && entry.type === 'message' ? recordOf(entry.message) : undefined
  return message?.role === 'user' ? promptTitleOf(textsOf(message.content).join('\n')) : null
}

const nameInLine = (line: string) => (line.includes('"session_info"') ? nameIn(parseJson(line)) : null)
const lastNameIn = (lines: string[]) => lines.map(nameInLine).findLast((name) => name !== null) ?? null

/**
 * The name that the person gave the conversation, else its first prompt. An incremental read finds a name anywhere in
 * the file, and goes on where the last one stopped; any other looks only at both ends.
 */
export async function readTitle(path: string, incremental: boolean): Promise<string | null> {
  try {
    await using file = await openOutsideFile(path)
    const { size, ino } = await file.stat()
    const atEnd = async () => (size > headBytes ? lastNameIn(await readLines(file, size - tailBytes, tailBytes)) : null)
    const name = await (incremental ? searchOn(file, path, size, ino) : atEnd())
    if (name) return name
    const head = await readLines(file, 0, Math.min(size, headBytes))
    const prompts = head.values().filter((line) => line.includes('"user"'))
    return lastNameIn(head) ?? prompts.map((line) => promptIn(parseJson(line))).find(Boolean) ?? null
  } catch {
    return null
  }
}

async function searchOn(file: FileHandle, path: string, size: number, inode: number): Promise<string | null> {
  const before = searched.get(path)
  const from = before?.inode === inode && before.offset <= size ? before : { offset: 0, name: null }
  let { name } = from
  const cursor = createLineCursor(from.offset)
  await forEachLineInRange(file, from.offset, size, cursor, (line) => void (name = nameInLine(line) ?? name))
  if (!before && searched.size >= mostRemembered) searched.clear()
  searched.set(path, { inode, offset: cursor.lineEnd, name })
  return name
}

/** Reads a part of the file as lines. A line that the slice cuts is no JSON, and so falls away. */
async function readLines(file: FileHandle, position: number, length: number): Promise<string[]> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  return buffer.toString('utf8', 0, bytesRead).split('\n')
}

/** The part of an entry that the title is made from. */
export function titlePart(entry: unknown): unknown {
  const content = promptIn(entry)
  return nameIn(entry) ? entry : content && { type: 'message', message: { role: 'user', content } }
}

const createFold = (name: string | null, prompt: string | null) => ({
  accept(entry: unknown) {
    name = nameIn(entry) ?? name
    prompt ??= promptIn(entry)
  },
  value: () => name ?? prompt,
  toState: () => ({ v: 1, name, prompt }),
})

export const titleFold: FoldFactory<string | null> = {
  create: () => createFold(null, null),
  fromState: (state) =>
    isRecord(state) && state.v === 1 && isTextOrNull(state.name) && isTextOrNull(state.prompt)
      ? createFold(state.name, state.prompt)
      : null,
}
