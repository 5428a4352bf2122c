/*
 * Marks the passage being spoken in the registered transcripts and scrolls to its reply. The
 * transcripts, the current reading and the last shown message are module state, shared by all
 * callers. Each new reading repaints every transcript: the row of the message is found, the
 * passage is located in its rendered text, and the result becomes a DOM range to highlight.
 */
import { locateTextInRendered } from './locate-text.ts'
import type { SpokenTranscript } from './read-aloud-engine.ts'
import { findRow } from '../transcript/rows/list/scroll-view.ts'
import { canHighlight, highlightNames, paintHighlight } from '../transcript/search/page-highlights.ts'
import { walkSearchableText } from '../transcript/search/walk-text.ts'
import type { Reading } from '#ui/voice/read-aloud/speech-engine.ts'

const transcripts = new Set<SpokenTranscript>()
/** The message that was last scrolled into view. */
let shownMessage: string | undefined
/**
 * Kept so that a transcript that registers in the middle of a reading is marked at once.
 */
let current: Reading | null = null

/** Registers a transcript in which the spoken words are marked, until the answered function is called. */
export function followInTranscript(transcript: SpokenTranscript): () => void {
  transcripts.add(transcript)
  showSpokenPassage(current)
  return () => {
    transcripts.delete(transcript)
    if (canHighlight()) paintHighlight(highlightNames.spoken, transcript.root, [])
  }
}

/** Marks the spoken words in every transcript of the session, and scrolls to each new reply once. */
export function showSpokenPassage(reading: Reading | null): void {
  current = reading
  for (const transcript of transcripts) {
    const { root, sessionId, controls, findIndex } = transcript
    const isHere = reading?.owner.sessionId === sessionId
    const messageId = reading?.segment.messageId ?? ''
    // Scrolls only for a message other than the last one and only when its row isn't found, so a
    // person who scrolls away isn't pulled back at the next sentence.
    if (isHere && messageId !== shownMessage && !findRow(root, messageId)) {
      const index = findIndex(messageId)
      if (index >= 0) controls.scrollToIndex(index)
    }
    const row = isHere ? findRow(root, messageId) : null
    // Only prose is looked up in the row. Without a range the highlight gets an empty list, which
    // clears the previous mark.
    const range = row && reading?.segment.kind === 'prose' ? findPassage(row, reading.segment.text) : null
    if (canHighlight()) paintHighlight(highlightNames.spoken, root, range ? [range] : [])
  }
  // Set after the loop, because each transcript must compare with the previous message. A null
  // reading resets it, so the same reply can be scrolled to again.
  shownMessage = reading?.segment.messageId
}

function findPassage(row: Element, passage: string): Range | null {
  const pieces: { node: Text; start: number }[] = []
  let text = ''
  walkSearchableText(row, (node) => {
    pieces.push({ node, start: text.length })
    text += node.data
  })
  const span = locateTextInRendered(text, passage)
  if (!span) return null
  const placeOf = (offset: number) => pieces.findLast(({ start }) => start <= offset)
  // The end is exclusive, so the last node is found by the last character. With nodes "Hello "
  // (start 0) and "world" (start 6), the span 4 to 8 begins at 4 in the first and ends at 2 in the
  // second.
  const [first, last] = [placeOf(span.start), placeOf(span.end - 1)]
  if (!first || !last) return null
  const range = new Range()
  range.setStart(first.node, span.start - first.start)
  range.setEnd(last.node, Math.min(last.node.length, span.end - last.start))
  return range
}
