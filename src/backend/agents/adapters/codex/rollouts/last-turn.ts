import { basename } from 'node:path'
import type { RateLimitReading } from '#common/agents/usage.ts'
import { parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { scanLinesBackwards } from '#backend/agents/adapters/shared/reverse-lines.ts'
import { statusOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { observationOf } from './facts.ts'
import { locateRollout, threadIdInName } from './files.ts'
import { eventOf, payloadOf, timeOf, typedTextsOf } from './records.ts'

const turnEdges: unknown[] = ['task_started', 'task_complete', 'turn_aborted']
const noFailure = { failure: null, failureAt: null }

/** The last record that `wants` takes, looked for only in lines that `hint` matches. */
async function findLastRecord(path: string, hint: RegExp, wants: (record: unknown) => boolean) {
  await using file = await openOutsideFile(path)
  const { size } = await file.stat()
  let found: unknown
  await scanLinesBackwards(file, size, (line) => {
    const record = hint.test(line) && parseJson(line)
    if (wants(record)) found = record
    return found !== undefined
  })
  return { size, record: found }
}

/** How far the rollout has grown, and why its last turn failed. Null when it can't be read. */
export async function readTurnFailure(
  home: string,
  threadId: string,
  { transcriptPath: given, positionOnly }: { transcriptPath?: string; positionOnly?: boolean } = {},
) {
  const isUsable = given && threadIdInName(basename(given)) === threadId.toLowerCase() && (await statusOf(given))
  const store = isUsable ? given : await locateRollout(home, threadId)
  if (store === null) return { lastStep: -1, ...noFailure }
  if (positionOnly) return { lastStep: (await statusOf(store))?.size ?? -1, ...noFailure, store }

  const isTurnEdge = (record: unknown) => turnEdges.includes(payloadOf(record, 'event_msg')?.type)
  const last = await findLastRecord(store, /"(task_|turn_aborted)/, isTurnEdge).catch(() => null)
  if (!last) return null
  const error = recordOf(eventOf(last.record, 'task_complete')?.error)
  const failure = textOf(error?.message)?.trim()
  if (!failure) return { lastStep: last.size, ...noFailure, store }
  // A kind with details is an object whose only member is named after it.
  const codexErrorInfo =
    textOf(error!.codex_error_info) ?? Object.keys(recordOf(error!.codex_error_info) ?? {})[0] ?? null
  return { lastStep: last.size, failure, failureAt: timeOf(last.record) ?? null, data: { codexErrorInfo }, store }
}

/** The plan's limits as the last turn was told them; none when it wasn't. */
export async function readLastRateLimits(home: string, threadId: string): Promise<RateLimitReading[]> {
  const path = await locateRollout(home, threadId)
  const wants = (record: unknown) => Boolean(eventOf(record, 'task_started') ?? observationOf(record)?.rateLimits)
  const last = path && (await findLastRecord(path, /"(rate_limits|task_started)"/, wants).catch(() => null))
  return [...((last && observationOf(last.record)?.rateLimits) || [])]
}

/**
 * How long to wait for the end of a turn in the rollout: it is written at about the time at which we are told of it.
 */
const endPatienceMs = 1000
const endPollMs = 50

/**
 * What the user told the agent in the last turn. Null when the turn's start isn't found, or its end: a program that was
 * killed has written none, and may outlive its bridge by a moment.
 */
export async function readLastPrompts(
  home: string,
  threadId: string,
  { hasAgentEnded }: { hasAgentEnded: boolean },
): Promise<string[] | null> {
  const path = await locateRollout(home, threadId)
  if (path === null) return null
  for (let waitedMs = 0; ; waitedMs += endPollMs) {
    const { prompts, hasEnded } = await readLastTurn(path)
    if (hasEnded) return prompts
    if (waitedMs >= endPatienceMs) return hasAgentEnded ? prompts : null
    await sleep(endPollMs)
  }
}

/** The user's texts in a message; an image without words counts as an empty one. */
function promptsOf(message: JsonRecord): string[] {
  const texts = typedTextsOf(message)
  const hasImage = recordsOf(message.content).some(({ type }) => type === 'input_image')
  return texts.length === 0 && hasImage ? [''] : texts
}

async function readLastTurn(path: string): Promise<{ prompts: string[] | null; hasEnded: boolean }> {
  await using file = await openOutsideFile(path)
  const { size } = await file.stat()
  const prompts: string[] = []
  let [hasEnded, hasStart] = [false, false]
  await scanLinesBackwards(file, size, (line) => {
    const record = /"(task_|turn_aborted|user)/.test(line) && parseJson(line)
    const message = payloadOf(record, 'response_item')
    if (message?.type === 'message' && message.role === 'user') prompts.unshift(...promptsOf(message))
    hasStart = eventOf(record, 'task_started') !== undefined
    hasEnded ||= !hasStart && turnEdges.includes(payloadOf(record, 'event_msg')?.type)
    return hasStart
  })
  return { prompts: hasStart ? prompts : null, hasEnded }
}
