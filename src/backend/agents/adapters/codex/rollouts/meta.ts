/*
 * Reads the beginning of a rollout, a file of JSON lines that may be compressed with zstd, and
 * takes from it the session's identity and title. `readFirstLines` streams line after line to a
 * callback and stops at the first result that isn't null, so a long transcript needn't be read
 * whole. `parseRolloutMeta` works on one line alone, while `readRolloutHead` joins it with a title
 * fold in a single pass.
 */
import { createZstdDecompress } from 'node:zlib'
import { StringDecoder } from 'node:string_decoder'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { isCompressedTranscript } from '#backend/foundation/files/file-lines.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { createTitleFold } from './title.ts'

/** What the first record of a rollout tells. */
export interface RolloutMeta {
  cwd: string
  sessionId: string
  legacyTitle: string | null
  isSubagent: boolean
  parentThreadId: string | null
  agentType: string | null
}

const firstLinesLimit = 1_000_000

/** The first thing that `take` makes of a line at the beginning of the file. Null too when the file can't be read. */
export async function readFirstLines<Found>(path: string, take: (line: string) => Found | null): Promise<Found | null> {
  try {
    await using file = await openOutsideFile(path)
    const chunks = isCompressedTranscript(path)
      ? file.createReadStream().compose(createZstdDecompress())
      : file.createReadStream({ end: firstLinesLimit - 1 })
    // Holds back the bytes of a character that two chunks share, which would otherwise decode as
    // garbage.
    const decoder = new StringDecoder()
    let unfinished = ''
    for await (const chunk of chunks) {
      const lines = (unfinished + decoder.write(chunk as Buffer)).split('\n')
      // The last piece has no newline yet, so it waits for the next chunk: "ab\ncd" hands on "ab"
      // and keeps "cd".
      unfinished = lines.pop()!
      for (const line of lines) {
        const found = take(line)
        if (found !== null) return found
      }
      if (unfinished.length >= firstLinesLimit) return null
    }
    return unfinished ? take(unfinished) : null
  } catch {
    return null
  }
}

export function parseRolloutMeta(line: string): RolloutMeta | null {
  const record = recordOf(parseJson(line)) ?? {}
  const payload = recordOf(record.payload) ?? {}
  const cwd = textOf(payload.cwd) ?? textOf(record.cwd)
  const sessionId = textOf(payload.id) ?? textOf(payload.session_id) ?? textOf(record.thread_id)
  if (!cwd || !sessionId) return null
  const isSubagent = payload.thread_source === 'subagent' || 'subagent' in (recordOf(payload.source) ?? {})
  const parentThreadId = textOf(payload.parent_thread_id) ?? null
  const agentType = ((isSubagent || parentThreadId) && textOf(payload.agent_role)?.trim()) || null
  const title = createTitleFold()
  title.accept(record)
  return { cwd, sessionId, legacyTitle: title.value(), isSubagent, parentThreadId, agentType }
}

export async function readRolloutMeta(path: string): Promise<RolloutMeta | null> {
  return parseRolloutMeta((await readFirstLines(path, (line) => line)) ?? '')
}

/** The meta and the title of a rollout in one read. A child agent's title isn't looked for. */
export async function readRolloutHead(path: string): Promise<(RolloutMeta & { title: string | null }) | null> {
  const title = createTitleFold()
  let meta: RolloutMeta | null | undefined
  await readFirstLines(path, (line) => {
    const isFirst = meta === undefined
    if (isFirst) meta = parseRolloutMeta(line)
    // The test on the raw text spares parsing lines that can't hold a prompt. The first line
    // always goes in, since it may carry `first_user_message`.
    if (isFirst || /user_message|UserMessage/.test(line)) title.accept(parseJson(line))
    // The final `|| null` matters: `readFirstLines` would take `false` for a find and stop.
    return !meta || meta.isSubagent || title.complete() || null
  })
  return meta ? { ...meta, title: title.value() } : null
}
