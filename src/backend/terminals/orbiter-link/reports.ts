/*
 * Turns a line of text from an Orbiter into a typed report, or throws an `OrbiterProtocolError`.
 * `parseReport` parses the JSON, requires a text in `t` and looks up a check for that kind, and
 * the checks are built from the small predicates further down. Some of these are exported, because
 * the checks of a snapshot need them too. What spans several fields, such as the range of numbered
 * lines, is compared only after each field has proved to be a number.
 */
import type { OrbiterReport, OutputChunk, WelcomeReport } from '#common/orbiter/frames.ts'
import type { ScreenHeader, ScreenMark, ScreenModel, ScreenText } from '#common/orbiter/screens.ts'
import { wireLimits } from '#common/orbiter/frames.ts'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isCount, isOptional, isPositiveInteger, isText } from '#common/json/checks.ts'
import { isSize } from '#common/orbiter/checks.ts'
import { OrbiterProtocolError } from './errors.ts'

/** Whether a value is a number in one of an Orbiter's streams; 0 stands for a stream of which nothing was seen. */
export const isSequence = isCount
const isBoolean = (value: unknown) => typeof value === 'boolean'

/**
 * Shared by both kinds of exit frame and by the exit within a terminal snapshot. `code` and
 * `signal` may be null but not absent, because undefined is neither null nor a safe integer.
 */
const isExit = ({ code, signal, screen, text, lines }: JsonRecord) =>
  (code === null || Number.isSafeInteger(code)) &&
  (signal === null || isText(signal)) &&
  isOptional(screen, isScreenModel) &&
  isOptional(text, isScreenText) &&
  isOptional(lines, checkScreenLines)

/**
 * Checks by kind of frame. Snapshots are missing because their readers check them completely, and the welcome because
 * the handshake does.
 */
const checks: Partial<Record<string, (frame: JsonRecord) => boolean>> = {
  frame: ({ dir, seq, line }) => (dir === 'rx' || dir === 'tx') && isPositiveInteger(seq) && isText(line),
  stderr: (frame) =>
    isOutputChunk(frame) &&
    isOptional(frame.gap, (gap) => isRecord(gap) && isPositiveInteger(gap.from) && isPositiveInteger(gap.to)),
  exit: (frame) =>
    isExit(frame) && isOptional(frame.at, isPositiveInteger) && isOptional(frame.lostTx, isPositiveInteger),
  status: ({ reason }) => reason === null || isText(reason),
  process_list_result: ({ id, processes }) => isSequence(id) && isOptional(processes, Array.isArray),
  // Looks at the shape of the output and its numbers only. Whether the chunks follow each other
  // without a gap is for `checkPtySnapshot` to decide.
  pty_snapshot: ({ output, outputHwm, actionHwm, outputStartSeq, exit }) =>
    isChunks(output) &&
    isSequence(outputHwm) &&
    isSequence(actionHwm) &&
    isOptional(outputStartSeq, isPositiveInteger) &&
    isOptional(exit, (value) => isRecord(value) && isExit(value)),
  pty_output: (frame) => isOutputChunk(frame),
  pty_exit: isExit,
  pty_action_result: ({ producerId, seq, status }) => isText(producerId) && isPositiveInteger(seq) && isText(status),
  pty_screen_result: ({ id, screen }) => isSequence(id) && isOptional(screen, isScreenModel),
  pty_text_result: ({ id, text, lines }) =>
    isSequence(id) && isOptional(text, isScreenText) && isOptional(lines, checkScreenLines),
  pty_wait_result: ({ id, outcome, from }) => isSequence(id) && isText(outcome) && isOptional(from, isScreenMark),
}

/** Reads one line of an Orbiter. Unknown kinds of frames pass, and their reader decides about them. */
export function parseReport(line: string): OrbiterReport {
  let frame: unknown
  try {
    frame = JSON.parse(line)
  } catch (cause) {
    throw new OrbiterProtocolError('Orbiter sent a line that is no frame', { cause })
  }
  if (!isRecord(frame) || !isText(frame.t)) throw new OrbiterProtocolError('Orbiter sent a line that is no frame')
  // The comparison with `false` matters: a kind without a check gives undefined here, which has to
  // pass.
  if (checks[frame.t]?.(frame) === false) throw new OrbiterProtocolError(`Orbiter sent an invalid ${frame.t} frame`)
  // The type is asserted, not proved. For a kind without a check, only `t` is known to be a text.
  return frame as unknown as OrbiterReport
}

/**
 * Has to run before anything reads the streams of a welcome, because `parseReport` lets that kind
 * pass on its `t` alone. A stream with `hwm` 0 is valid.
 */
export function isWelcome(frame: OrbiterReport): frame is WelcomeReport {
  if (frame.t !== 'welcome') return false
  const { capabilities, rx, tx, stderr } = frame as Partial<Record<keyof WelcomeReport, unknown>>
  const isStream = (value: unknown) => isRecord(value) && isSequence(value.hwm)
  return (
    Array.isArray(capabilities) &&
    capabilities.every(isText) &&
    isStream(rx) &&
    isStream(tx) &&
    isOptional(stderr, isStream)
  )
}

/**
 * The number starts at 1. `b64` is only known to be a text here, not to be decodable.
 */
export const isOutputChunk = (value: unknown): value is OutputChunk =>
  isRecord(value) && isPositiveInteger(value.seq) && isText(value.b64)

/**
 * An empty list passes, and the order of the numbers isn't looked at.
 */
export const isChunks = (value: unknown): value is OutputChunk[] => Array.isArray(value) && value.every(isOutputChunk)

export function isScreenMark(value: unknown): value is ScreenMark {
  return isRecord(value) && isPositiveInteger(value.epoch) && isSequence(value.line)
}

/**
 * The part that texts, models and numbered lines have in common. `throughSeq` may be 0, while
 * `sinceSeq` starts at 1.
 */
const isScreenHeader = (value: JsonRecord): value is JsonRecord & ScreenHeader =>
  isSequence(value.throughSeq) && isPositiveInteger(value.sinceSeq) && isBoolean(value.alternate)

const isScreenText = (value: unknown): value is ScreenText =>
  isRecord(value) && isScreenHeader(value) && isText(value.text)

export function isScreenModel(value: unknown): value is ScreenModel {
  if (!isRecord(value) || !isScreenHeader(value)) return false
  return isSize(value.cols) && isSize(value.rows) && isText(value.rendered) && isText(value.continuationB64)
}

/** Whether the numbered lines of an answer are consistent. */
export function checkScreenLines(value: unknown): boolean {
  if (!isRecord(value) || !isScreenHeader(value)) return false
  const { epoch, first, from, end, mutableFrom, open, truncated, lines } = value
  if (!isPositiveInteger(epoch) || !isBoolean(open) || !isBoolean(truncated)) return false
  if (!isSequence(first) || !isSequence(from) || !isSequence(end) || !isSequence(mutableFrom)) return false
  // Both `from` and `mutableFrom` must lie between `first` and `end`, bounds included. With
  // `first` 10 and `end` 14, a `from` of 9 fails, and so does a `mutableFrom` of 15.
  if (first > from || from > end || first > mutableFrom || mutableFrom > end) return false
  if (!Array.isArray(lines) || lines.length > wireLimits.maxScreenLines || !lines.every(isText)) return false
  // `end` is the number after the last line: two lines from 12 reach 14 and fit, three reach 15
  // and don't. Fewer lines are fine. The alternate screen has no numbered lines, so there `from`
  // must equal `end`, however many lines come along.
  if (value.alternate ? from !== end : from + lines.length > end) return false
  // As UTF-8 a text has at least as many bytes as characters.
  return lines.reduce((sum, line) => sum + Buffer.byteLength(line), 0) <= wireLimits.maxScreenLines
}
