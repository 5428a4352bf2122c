/** Writes transcripts as Claude Code does, one JSON record a line, and reads as much of them as the tests need. */
import { createReadStream, existsSync, statSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TurnFacts } from '../folding/turn-facts.ts'
import type { TerminalSession, TerminalSessions } from '../sources/terminal-source.ts'

const second = 1000

/** Writes records whose times begin at `start`; each call says how many seconds later its record is. */
export function createTranscript(start: number, model = 'claude-sonnet-4-5-20250929') {
  const lines: string[] = []
  let requests = 0
  // `after` counts from `start`, not from the record before: with 5 the time is `start` + 5000 ms.
  // The timestamp comes after the spread, so it wins over one in the record. Nothing sorts the
  // lines; they stay in the order of the calls.
  const write = (after: number, record: JsonRecord) =>
    void lines.push(JSON.stringify({ ...record, timestamp: new Date(start + after * second).toISOString() }))
  const usage = (input: number, output: number, cacheRead: number, cacheWrite: number) => ({
    input_tokens: input,
    output_tokens: output,
    cache_read_input_tokens: cacheRead,
    cache_creation_input_tokens: cacheWrite,
  })

  return {
    prompt: (after: number, text: string) =>
      write(after, { type: 'user', permissionMode: 'default', message: { role: 'user', content: text } }),
    interrupt: (after: number) =>
      write(after, { type: 'user', message: { role: 'user', content: '[Request interrupted by user]' } }),
    /** Writes the answer to one request. Claude Code writes a record for each block of it, all with the same usage. */
    answer(
      after: number,
      tokens: [input: number, output: number, cacheRead: number, cacheWrite: number],
      blocks: JsonRecord[],
    ) {
      // prettier-ignore
      requests += 1
      // Two blocks make two lines that share `msg_1`, `req_1` and the full usage, so a reader that
      // sums the usage of lines counts the request twice. Without blocks nothing is written, but
      // the request number is used up.
      for (const block of blocks) {
        const message = { id: `msg_${requests}`, role: 'assistant', model, content: [block], usage: usage(...tokens) }
        write(after, { type: 'assistant', requestId: `req_${requests}`, message })
      }
    },
    // `callId` must be the id given to `use` for the result to belong to that call. `is_error` is
    // left out entirely on success.
    result: (after: number, callId: string, content: string, isError = false) =>
      write(after, {
        type: 'user',
        message: {
          role: 'user',
          content: [{ type: 'tool_result', tool_use_id: callId, content, ...(isError && { is_error: true }) }],
        },
      }),
    compact: (after: number, preTokens: number) =>
      write(after, { type: 'system', subtype: 'compact_boundary', compactMetadata: { trigger: 'auto', preTokens } }),
    instructions: (after: number, content: string) =>
      write(after, { type: 'attachment', attachment: { type: 'instructions', files: [{ content }] } }),
    // Ends the last line with a newline too, and gives an empty text if nothing was written. The
    // text of a later call begins with that of an earlier one, as in a file that grows.
    toString: () => lines.map((line) => `${line}\n`).join(''),
  }
}

export const say = (text: string) => ({ type: 'text', text })
export const use = (id: string, name: string, input: JsonRecord) => ({ type: 'tool_use', id, name, input })

/** Terminal sessions whose transcripts lie where `pathOf` says; without a file they have only what hooks reported. */
export function createTestTerminals(
  pathOf: (sessionId: string) => string,
  hookSpan: TerminalSessions['hookSpan'] = () => undefined,
): TerminalSessions & { ids: string[] } {
  // Shared with the caller, which adds ids to it; `sessions` reads it anew on each call.
  const ids: string[] = []
  return {
    ids,
    // An object selects the session with its id, or none if that id isn't listed. Any other value
    // selects all sessions.
    sessions: (which) =>
      ids
        .filter((id) => typeof which !== 'object' || id === which.id)
        .map((id) => ({ sessionId: id, filePath: pathOf(id) })),
    // Undefined stands for a missing file, so that a deleted transcript can be told from an empty
    // one, whose size is 0.
    stat: async ({ filePath: path }) => {
      const file = path !== undefined && existsSync(path) ? statSync(path) : undefined
      return file && { size: file.size, mtimeMs: file.mtimeMs }
    },
    hookSpan,
    replay,
  }
}

/**
 * Tools that aren't listed here are replayed as 'other'.
 */
const kinds: Record<string, string> = { Bash: 'execute', Edit: 'edit', Read: 'read' }

/**
 * Replays a transcript from a place, which is the index of a line: with `from` 3, the first three
 * lines are skipped and the fourth is reported as place 3. Lines are counted even when skipped, so
 * places stay the same wherever a replay begins. `seal` answers the place it is given, which fits
 * as a later `from`.
 */
async function replay(
  { filePath }: TerminalSession,
  from: unknown,
  onUpdate: (update: SessionUpdate, at: number | null, place: number) => void,
  onFacts: (facts: TurnFacts, at: number | null, place: number) => void,
) {
  let next = 0
  for await (const line of createInterface({ input: createReadStream(filePath!) })) {
    const place = next++
    if (place < Number(from ?? 0)) continue
    const record = JSON.parse(line) as JsonRecord
    const at = Date.parse(String(record.timestamp))
    const facts = factsOf(record)
    // The facts of a record are reported before its updates, and all of them carry the same time
    // and place.
    if (facts) onFacts(facts, at, place)
    for (const update of updatesOf(record)) {
      onUpdate({ type: 'session_update', update } as unknown as SessionUpdate, at, place)
    }
  }
  return { status: 'ok', truncated: false, seal: async (place: number) => place }
}

/**
 * A content that is plain text becomes one text block, so callers handle a single form. System and
 * attachment records have no message and give no blocks, hence no updates.
 */
function blocksOf(record: JsonRecord): JsonRecord[] {
  const content = recordOf(record.message)?.content
  return typeof content === 'string' ? [{ type: 'text', text: content }] : ((content as JsonRecord[] | undefined) ?? [])
}

function updatesOf(record: JsonRecord): JsonRecord[] {
  const isUser = record.type === 'user'
  return blocksOf(record).map((block) => {
    if (block.type === 'text') {
      return { sessionUpdate: isUser ? 'user_message_chunk' : 'agent_message_chunk', content: block }
    }
    if (block.type === 'tool_use') {
      const { id, name, input } = block as { id: string; name: string; input: JsonRecord }
      const path = input.file_path
      return {
        sessionUpdate: 'tool_call',
        toolCallId: id,
        kind: kinds[name] ?? 'other',
        rawInput: input,
        ...(path !== undefined && { locations: [{ path }] }),
        _meta: { claudeCode: { toolName: name } },
      }
    }
    // What is neither text nor a tool call is taken for a tool result.
    const status = block.is_error ? 'failed' : 'completed'
    return { sessionUpdate: 'tool_call_update', toolCallId: block.tool_use_id, status }
  })
}

/**
 * Tells records apart by type; one that is not of the system, an attachment or the user is read as
 * an answer of the model. Since `answer` writes a line for each block, an answer with two tool
 * calls gives two facts with the same request id and usage, each with one call id.
 */
function factsOf(record: JsonRecord): TurnFacts | null {
  const message = recordOf(record.message)
  const blocks = blocksOf(record)
  if (record.type === 'system') {
    const { trigger, preTokens } = record.compactMetadata as { trigger: string; preTokens: number }
    return { compaction: { mode: trigger, contextBefore: preTokens } }
  }
  if (record.type === 'attachment') {
    const { files } = record.attachment as { files: { content: string }[] }
    // Counts the characters of the first file alone, which is all that `instructions` writes.
    return { contextLoads: [{ category: 'instructions', chars: files[0]!.content.length }] }
  }
  if (record.type === 'user') {
    // Tool results are also user records, so they must be sorted out before the rest is read as a
    // prompt.
    const results = blocks.filter(({ type }) => type === 'tool_result')
    if (results.length > 0) {
      const sizes = results.map((block) => ({ callId: String(block.tool_use_id), chars: String(block.content).length }))
      return { toolResults: sizes }
    }
    // Checked before the mode, because an interruption is a user text as well and would otherwise
    // pass as a prompt.
    if (String(blocks[0]?.text).startsWith('[Request interrupted')) return { interrupted: true, notPrompt: true }
    return { mode: { id: String(record.permissionMode), declared: 'prompt' } }
  }
  const usage = message?.usage as Record<string, number>
  return {
    model: { id: String(message?.model), declared: 'response' },
    request: {
      id: String(record.requestId),
      input: usage.input_tokens!,
      output: usage.output_tokens!,
      cacheRead: usage.cache_read_input_tokens!,
      cacheWrite: usage.cache_creation_input_tokens!,
    },
    toolCalls: blocks.filter(({ type }) => type === 'tool_use').map(({ id }) => String(id)),
  }
}
