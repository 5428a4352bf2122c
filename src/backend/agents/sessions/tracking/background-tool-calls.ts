import { posix } from 'node:path'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { isToolUpdate, type AcpSessionUpdate } from '#common/session/acp.ts'

/** Work that a tool call left running. */
export interface BackgroundToolCall {
  backgroundTaskId: string
  /** The file that the work writes to; null while unknown. */
  outputPath: string | null
  /** Since when silence counts, in milliseconds. */
  backstopSince: number
  /** The agent's host has listed the work. */
  hostObserved: boolean
}

/** The work by the id of its tool call. */
export type BackgroundToolCalls = Map<string, BackgroundToolCall>

/** Notes a tool call that started work in the background, and where that work writes as soon as the agent says so. */
export function trackBackgroundToolCall(records: BackgroundToolCalls, update: AcpSessionUpdate, now: number): void {
  if (!isToolUpdate(update)) return
  const { toolCallId, rawOutput } = update
  const backgroundTaskId = backgroundTaskIdOf(update._meta)
  let record = records.get(toolCallId)
  if (!record) {
    if (!backgroundTaskId) return
    record = { backgroundTaskId, outputPath: null, backstopSince: now, hostObserved: false }
    records.set(toolCallId, record)
  }
  if (record.outputPath === null && rawOutput !== undefined) {
    record.outputPath = findTaskOutputPath(rawOutput, record.backgroundTaskId)
  }
}

/** The background task that a tool call started, by the metadata of one of its updates. */
export function backgroundTaskIdOf(meta: unknown): string | undefined {
  return textOf(recordOf(recordOf(recordOf(meta)?.claudeCode)?.toolResponse)?.backgroundTaskId)
}

const outputFileSuffix = '.output'
/**
 * The folder below which Claude Code writes the output of tasks. It lies in the system's temporary folder, and is named
 * after the user.
 */
const outputFolder = /^claude(-\d+)?$/
const trailingPunctuation = /[.,;:)\]}'"]+$/
const maxCollectedTexts = 200

/** Finds the output file of a background task among the words of a tool's output. */
export function findTaskOutputPath(rawOutput: unknown, taskId: string): string | null {
  if (taskId === '') return null
  for (const text of textsOf(rawOutput)) {
    for (const word of text.split(/\s+/)) {
      const candidate = word.replace(trailingPunctuation, '')
      if (!posix.isAbsolute(candidate)) continue
      const path = posix.normalize(candidate)
      const isOutput = posix.basename(path) === taskId + outputFileSuffix
      if (isOutput && path.split('/').some((segment) => outputFolder.test(segment))) return path
    }
  }
  return null
}

function textsOf(output: unknown): string[] {
  const texts: string[] = []
  // Grows while it is walked.
  const values = [output]
  for (const value of values) {
    if (texts.length >= maxCollectedTexts || values.length > 10 * maxCollectedTexts) break
    if (typeof value === 'string') texts.push(value)
    else if (Array.isArray(value)) values.push(...value.slice(0, maxCollectedTexts))
    else if (isRecord(value)) values.push(...Object.values(value).slice(0, maxCollectedTexts))
  }
  return texts
}
