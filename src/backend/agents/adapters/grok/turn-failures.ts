/*
 * Finds the stored session's file and scans it from its end back to the close of the latest turn.
 * If that turn ended with an error, the caller gets its message, time and HTTP status; otherwise
 * both failure members stay null. The file's size is both the reported position and the point
 * where the scan starts.
 */
import { finiteNumberOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'
import { scanLinesBackwards } from '../shared/reverse-lines.ts'
import { statusOf } from '../shared/stored-files.ts'
import { locateSession } from './stored-conversations.ts'

/** Why the last turn has failed: the last of its updates tells. */
export const readTurnFailure: NonNullable<ExternalTranscripts['readTurnFailure']> = async ({
  sessionId,
  env,
  positionOnly,
}) => {
  const path = await locateSession(sessionId, env)
  const size = path === undefined ? undefined : (await statusOf(path))?.size
  // A missing file gives -1, so that it differs from an empty one, which gives 0.
  const position = { lastStep: size ?? -1, failure: null, failureAt: null }
  if (path === undefined || size === undefined || positionOnly) return position
  let last: unknown
  await using file = await openOutsideFile(path)
  await scanLinesBackwards(file, size, (line) => {
    if (line.includes('"turn_completed"')) last = parseJson(line)
    // A prompt after the last end: the latest turn is still under way.
    return last !== undefined || line.includes('"user_message_chunk"')
  })
  const { update, _meta: meta } = recordOf(recordOf(last)?.params) ?? {}
  const { stop_reason: reason, agent_result: result } = recordOf(update) ?? {}
  if (reason !== 'error') return position
  const message = textOf(result)?.trim() || 'Grok gave no reason.'
  // "API error (status 429)" at the start of the message gives 429. Without such a start, `data`
  // is left out.
  const status = /^API error \(status (\d{3})\b/.exec(message)?.[1]
  return {
    ...position,
    failure: message,
    failureAt: finiteNumberOf(recordOf(meta)?.agentTimestampMs) ?? null,
    ...(status && { data: { statusCode: Number(status) } }),
  }
}
