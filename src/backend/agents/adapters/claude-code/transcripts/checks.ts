/*
 * Answers two questions from stored transcripts: whether a fork was cut at the right message, and
 * whether a tool call has its result yet. The first streams the file line by line through
 * `forEachAnswer`, the second works on text that the caller has read.
 */
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readFileLines } from '#backend/foundation/files/file-lines.ts'
import type { AskedToolCall } from '#backend/agents/adapters/members/transcripts.ts'
import { blocksOf, parseRecord, parseRecords, stableText } from './records.ts'

/** Calls `visit` for each record of the agent's own messages, sub-agents aside. False when the file can't be read. */
export async function forEachAnswer(path: string, visit: (messageId: string, record: JsonRecord) => void) {
  const onLine = (line: string) => {
    // The text test spares parsing most other lines. The type is still checked, since the word can
    // also stand inside another record.
    const record = line.includes('"assistant"') ? parseRecord(line) : undefined
    const id = record?.type === 'assistant' && !record.isSidechain && textOf(recordOf(record.message)?.id)
    if (id) visit(id, record)
  }
  return (await readFileLines(path, onLine, { capBytes: Infinity })).status === 'ok'
}

/** Whether a forked transcript ends with the message at which it was to be cut. */
export async function verifyForkTranscript(
  { forkId, cwd, messageId }: { forkId: string; cwd: string; messageId: string },
  find: (id: string, cwd: string) => Promise<string | null>,
): Promise<{ ok: true } | { ok: false; reason: string }> {
  const path = await find(forkId, cwd)
  if (!path) return { ok: false, reason: 'the fork transcript was not found' }
  let last: string | undefined
  // Each answer overwrites `last`, so the id of the final one remains.
  if (!(await forEachAnswer(path, (id) => (last = id)))) {
    return { ok: false, reason: 'the fork transcript could not be read' }
  }
  if (last === undefined) return { ok: false, reason: 'the fork transcript has no assistant message' }
  return last === messageId ? { ok: true } : { ok: false, reason: 'the fork kept messages after the requested one' }
}

export function toolCallAnswerState(transcript: string, call: AskedToolCall): 'answered' | 'open' | 'unknown' {
  const answeredAt = new Map<unknown, number>()
  const uses: JsonRecord[] = []
  for (const record of parseRecords(transcript)) {
    // A missing or unreadable time gives NaN, which makes the comparison at the end false.
    const at = Date.parse(textOf(record.timestamp) ?? '')
    for (const result of blocksOf(record, 'tool_result')) answeredAt.set(result.tool_use_id, at)
    uses.push(...blocksOf(record, 'tool_use'))
  }
  // With an id the match is exact, and times don't matter.
  if ('toolCallId' in call) {
    if (answeredAt.has(call.toolCallId)) return 'answered'
    return uses.some(({ id }) => id === call.toolCallId) ? 'open' : 'unknown'
  }
  // Without an id, only the latest call can be meant, and its name and input must both match.
  const last = uses.at(-1)
  if (last?.name !== call.toolName || stableText(last.input) !== stableText(call.toolInput)) return 'unknown'
  const at = answeredAt.get(last.id)
  if (at === undefined) return 'open'
  // A result older than the call belongs to an earlier, equal one: with `call.at` 1000, a result
  // at 900 gives `unknown`, one at 1000 `answered`.
  return at >= call.at ? 'answered' : 'unknown'
}
