/*
 * Turns the agent's raw error output into lines and looks in each non-empty one for a notice to
 * show and for a published code change. The splitter is made once per session and kept there, so
 * later callers go on with the same half-read line and the same decoder.
 */
import { StringDecoder } from 'node:string_decoder'
import { maxStderrNotices, maxStderrTail } from '../limits.ts'
import { emitUpdate } from '../stream.ts'
import type { ChatSession } from '../state.ts'

/** Splits the agent's error output into lines. Its end is kept, to explain what fails. */
export function stderrLines(session: ChatSession): (bytes: Uint8Array) => void {
  return (session.stderrLineEmit ??= splitLines(session))
}

function splitLines(session: ChatSession) {
  const decoder = new StringDecoder('utf8')
  let rest = ''
  return (bytes: Uint8Array) => {
    const text = decoder.write(Buffer.from(bytes))
    session.stderrTail = (session.stderrTail + text).slice(-2 * maxStderrTail)
    const lines = (rest + text).split(/\r?\n/)
    // The unfinished last piece waits for the next chunk: `ab\ncd` gives the line `ab` and keeps
    // `cd`. The cut bounds memory when no line break comes.
    rest = (lines.pop() ?? '').slice(-maxStderrTail)
    for (const line of lines) if (line !== '') takeLine(session, line)
  }
}

function takeLine(session: ChatSession, line: string): void {
  const { logger, initializedAdapter, stderrNotices, callbacks, services } = session
  logger.debug('stderr', { line })
  session.startTiming.firstStderr ??= Date.now()
  const notice = initializedAdapter.parseStderrNotice?.(line)
  if (notice && !stderrNotices.has(notice) && stderrNotices.size < maxStderrNotices) {
    stderrNotices.add(notice)
    emitUpdate(session, { type: 'status', state: session.state, message: notice })
  }
  const published = services.parseCodeChangePublished(line)
  if (published) callbacks.onPublishedPr(session, published)
}
