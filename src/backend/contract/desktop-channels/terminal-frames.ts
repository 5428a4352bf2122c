/*
 * Sorts frames by their type and measures the terminal text in them, taking their data as unknown
 * and checking its shape at each step down.
 */
import { isRecord, textOf } from '#common/json/read.ts'

export type FrameClass = 'terminalSequenced' | 'terminalLegacy' | 'attachReply' | 'notice' | 'other'

/** Counts the frames that a window was sent. */
export interface FrameCounter {
  frameSent(frameClass: FrameClass, units: number): void
  noticeSent(kind: string): void
}

const deliveryNotice = 'terminal.delivery.notice'

/** The class of a frame, and the length of the terminal text in it. */
export function measureFrame(type: string, data: unknown): [frameClass: FrameClass, units: number] {
  switch (type) {
    case 'terminal-output-v2':
      return ['terminalSequenced', textLength(data)]
    case 'terminal-output':
      return ['terminalLegacy', textLength(data)]
    case 'terminal.attachView.result':
      // The text lies deeper here than in output: `{ attachment: { replay: { data: 'abc' } } }`
      // gives 3.
      return ['attachReply', textLength(member(member(data, 'attachment'), 'replay'))]
    case deliveryNotice:
      return ['notice', 0]
    default:
      return ['other', 0]
  }
}

export const noticeKindOf = (type: string, data: unknown): string | undefined =>
  type === deliveryNotice ? textOf(member(data, 'kind')) : undefined

/**
 * Answers undefined for what is no record, so that lookups can be nested without a check between
 * them.
 */
const member = (record: unknown, name: string) => (isRecord(record) ? record[name] : undefined)

/**
 * Counts UTF-16 code units, not bytes; a frame without text counts 0.
 */
const textLength = (frame: unknown) => textOf(member(frame, 'data'))?.length ?? 0
