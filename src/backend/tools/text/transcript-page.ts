/*
 * Cuts a list of messages into pages limited by message count and by JSON length. A request's
 * cursor is checked and turned into a seed, the message from which the page grows towards older
 * messages, newer ones or both; the minters then write the cursors for what lies beyond its ends.
 * Cursors hold positions in the list, not message numbers, so long messages have to be split
 * before paging and in the same way for each request. Session, epoch and detail level travel in
 * the cursor to tie it to that list.
 */
import { isCount } from '#common/json/checks.ts'
import { clipText } from '#common/text/clip-text.ts'
import { ToolError } from '../tool-error.ts'
import { readCursor, writeCursor } from '../transcript-reader/cursors.ts'
import {
  detailLevels,
  type CursorMinters,
  type DetailLevel,
  type PageMessage,
  type ProjectedMessage,
  type TranscriptPage,
  type TranscriptPages,
} from '../transcript-reader/transcript-pages.ts'
import { projectMessages } from './project-messages.ts'
import { parseToolId } from './tool-ids.ts'

/**
 * Differs from the prefixes of search hits and file windows, so a cursor of those kinds reads as
 * undefined here.
 */
const cursorPrefix = 'tpg1.'
const maxMessages = 40
/** The longest page. Both limits count the characters of JSON text. */
const maxPageLength = 12_000
/**
 * With 6000 for requests and 5000 for a message part, 1000 of the 12,000 are left for the other
 * fields.
 */
const maxPendingLength = 6000
/** The longest part of a message: what is left of a page beside the requests that wait, and the page's own fields. */
const maxPartLength = 5000
/** How many newer messages a page around a match takes for each older one. */
const balanceRatio = 1

/** The cursor of a transcript page. Positions count from 1. */
type TranscriptCursor = { sessionId: string; epoch: string; detail: DetailLevel } & (
  | { before: number }
  | { after: number }
)

function parseTranscriptCursor(text: string): TranscriptCursor | undefined {
  // A cursor without a detail level counts as `clean`. Exactly one of `b` and `a` must be there,
  // otherwise the cursor is refused.
  const { s, e, b, a, d = 'clean' } = readCursor(cursorPrefix, text) ?? {}
  const detail = detailLevels.find((known) => known === d)
  if (typeof s !== 'string' || typeof e !== 'string' || !detail) return undefined
  if (isCount(b) && a === undefined) return { sessionId: s, epoch: e, detail, before: b }
  if (isCount(a) && b === undefined) return { sessionId: s, epoch: e, detail, after: a }
  return undefined
}

/**
 * Takes indexes from 0 and writes positions from 1. For a page from index 2 to 4, `older(2)`
 * writes `b: 3`, and the page before it ends at index 3 - 2 = 1; `newer(4)` writes `a: 5`, and the
 * page after it starts at index 5. At either end of the list the result is null.
 */
const mintPageCursors: TranscriptPages['mintPageCursors'] = ({ sessionId: s, epoch: e, detail: d, total }) => ({
  older: (index) => (index > 0 ? writeCursor(cursorPrefix, { s, e, b: index + 1, d }) : null),
  newer: (index) => (index + 1 < total ? writeCursor(cursorPrefix, { s, e, a: index + 1, d }) : null),
})

const lengthOf = (value: unknown) => JSON.stringify(value).length
const pageForm = ({ number, role, text, part }: ProjectedMessage): PageMessage => ({
  number,
  ...(part && { part }),
  role,
  text,
})

const splitLongMessages: TranscriptPages['splitLongMessages'] = (messages) =>
  messages.flatMap((message) => {
    const texts = splitText(message.text)
    // An empty text yields no parts and a short one yields one; both keep their message as it is.
    // The parts of a long message share its number.
    return texts.length < 2
      ? message
      : texts.map((text, index) => ({ ...message, text, part: `${index + 1} of ${texts.length}` }))
  })

function splitText(text: string): string[] {
  const parts: string[] = []
  // Each part is a beginning of what is left, and the next starts right behind it, so the joined
  // parts give the text again.
  for (let rest = text; rest !== ''; rest = rest.slice(parts.at(-1)!.length)) {
    let part = clipText(rest, maxPartLength)
    // The limit holds for JSON, so the part shrinks in proportion until it fits. 5000 control
    // characters take 30,002, the next try is 833 characters, and those take exactly 5000.
    for (let length = lengthOf(part); length > maxPartLength; length = lengthOf(part)) {
      part = clipText(part, Math.floor((part.length * maxPartLength) / length))
    }
    parts.push(part)
  }
  return parts
}

const buildTranscriptPage: TranscriptPages['buildTranscriptPage'] = (input, messages, seed, minters) => {
  // The index of the first request that goes over the limit is also the number of requests that
  // are kept.
  const overflow = input.pending.findIndex((_, index) => lengthOf(input.pending.slice(0, index + 1)) > maxPendingLength)
  const pending = overflow < 0 ? input.pending : input.pending.slice(0, overflow)
  const fixed = {
    sessionId: input.sessionId,
    label: input.label || 'Untitled session',
    adapterName: input.adapterName || 'Agent',
    detail: input.detail,
    total: messages.length,
    ...(input.loadedWindowOnly !== undefined && { loadedWindowOnly: input.loadedWindowOnly }),
    pending,
    ...(overflow >= 0 && { pendingOmitted: input.pending.length - overflow }),
  }
  const seedMessage = messages[seed.index]
  // An empty transcript arrives here with index -1.
  if (!seedMessage) return { ...fixed, from: 0, to: 0, hasMore: false, nextCursor: null, messages: [] }

  // Builds the complete page, cursors included, because its JSON length decides whether a message
  // still fits.
  function pageOf(first: number, last: number, shownSeed: PageMessage): TranscriptPage {
    const nextCursor = minters.older(first)
    const newerCursor = minters.newer?.(last)
    return {
      ...fixed,
      from: messages[first]!.number,
      to: messages[last]!.number,
      hasMore: nextCursor !== null,
      nextCursor,
      ...(newerCursor && { newerCursor }),
      messages: messages.slice(first, last + 1).map((each) => (each === seedMessage ? shownSeed : pageForm(each))),
    }
  }

  // The seed is the one message that may be cut, and it is fitted to a page of its own before the
  // page grows. Its neighbours are taken whole or not at all.
  const shownSeed = fitMessage(pageForm(seedMessage), (message) => lengthOf(pageOf(seed.index, seed.index, message)))
  const limit = Math.min(Math.max(Math.floor(input.limit ?? maxMessages), 1), maxMessages)
  const isOpen = { older: seed.grow !== 'newer', newer: seed.grow !== 'older' }
  let [first, last] = [seed.index, seed.index]
  while ((isOpen.older || isOpen.newer) && last - first + 1 < limit) {
    // With both sides open, the page takes an older message first and then alternates: from seed 5
    // it takes 4, 6, 3, 7. Once one side is closed, the other gets the remaining room.
    const growsNewer = !isOpen.older || (isOpen.newer && last - seed.index < balanceRatio * (seed.index - first))
    const [from, to] = growsNewer ? [first, last + 1] : [first - 1, last]
    // A side whose next message is missing or too large closes for good. Trying the one behind it
    // would leave a gap that no cursor leads to.
    if (from >= 0 && to < messages.length && lengthOf(pageOf(from, to, shownSeed)) <= maxPageLength)
      [first, last] = [from, to]
    else isOpen[growsNewer ? 'newer' : 'older'] = false
  }
  return pageOf(first, last, shownSeed)
}

/**
 * Cuts a message to the longest beginning with which the page fits. A character can take six in JSON, so the length is
 * searched for.
 */
function fitMessage(message: PageMessage, pageLengthWith: (message: PageMessage) => number): PageMessage {
  if (pageLengthWith(message) <= maxPageLength) return message
  const cutAt = (length: number): PageMessage => ({ ...message, text: clipText(message.text, length), pageCut: true })
  // The search keeps `fits` at a length that fits, with 0 taken for granted, and `tooLong` at one
  // that doesn't: 12,000 characters fill a page before any other field is counted.
  let [fits, tooLong] = [0, maxPageLength]
  while (tooLong - fits > 1) {
    const middle = (fits + tooLong) >> 1
    if (pageLengthWith(cutAt(middle)) <= maxPageLength) fits = middle
    else tooLong = middle
  }
  return cutAt(fits)
}

const transcriptPageFromCursor: TranscriptPages['transcriptPageFromCursor'] = (given) => {
  const { messages, cursor: text, transcriptTruncated, epoch, sessionId, detail } = given
  const input = { ...given, loadedWindowOnly: given.loadedWindowOnly ?? transcriptTruncated ?? false }
  const total = messages.length
  const minters: CursorMinters = mintPageCursors({ sessionId, epoch, detail, total })
  // With no messages a cursor isn't looked at, and the answer is an empty page.
  if (total === 0 || text === undefined) {
    return buildTranscriptPage(input, messages, { index: total - 1, grow: 'older' }, minters)
  }
  const cursor = parseTranscriptCursor(text)
  if (!cursor) throw new ToolError('That cursor is not one Orvane minted.')
  if (cursor.sessionId !== sessionId) {
    throw new ToolError('That cursor was minted for a different session, so it cannot be honoured here.')
  }
  if (cursor.epoch !== epoch) throw new ToolError('That cursor describes an older snapshot of this transcript.')
  if (cursor.detail !== detail) {
    throw new ToolError(
      `That cursor was minted at detail level \`${cursor.detail}\`, so it cannot be honoured at \`${detail}\`.`,
    )
  }
  // `before` starts at 2 and `after` ends below the total, so that there is at least one message
  // on the side asked for. This comes after the other checks, since a position means nothing in
  // another list.
  const isInside =
    'before' in cursor ? cursor.before >= 2 && cursor.before <= total : cursor.after >= 1 && cursor.after < total
  if (!isInside) throw new ToolError('That cursor points outside this transcript.')
  return 'before' in cursor
    ? buildTranscriptPage(input, messages, { index: cursor.before - 2, grow: 'older' }, minters)
    : buildTranscriptPage(input, messages, { index: cursor.after, grow: 'newer' }, minters)
}

/** The functions with which `createTranscriptReader` makes its pages. */
export const transcriptPages: TranscriptPages = {
  readSessionId: (argument) => parseToolId(argument, 'session', 'sessionId').raw,
  projectMessages,
  splitLongMessages,
  buildTranscriptPage,
  mintPageCursors,
  transcriptPageFromCursor,
}
