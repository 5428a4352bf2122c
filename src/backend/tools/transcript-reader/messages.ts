/*
 * Words the failures an agent meets when a session, a cursor or a search match can't be read,
 * mostly with a hint at what to call next. Most functions build an error and leave the throwing to
 * the caller; `assertReadable` throws by itself. Where a text names a session through `session`,
 * it inserts the argument as it stands, so callers pass wording such as that of
 * `sessionReference`.
 */
import { ToolError } from '../tool-error.ts'

/** How a message to an agent names a session. */
export const sessionReference = (sessionId: string, label: string | undefined): string =>
  label ? `“${label}” (session:${sessionId})` : `session:${sessionId}`

export const unknownSession = (argument: string) =>
  new ToolError(`There is no session ${argument}. Pass the sessionId of a session_list row.`)

export const foreignCursor = () =>
  new ToolError(
    'That cursor was minted for a different session, so it cannot be honoured here. Pass it with the sessionId of the session_list row it came from.',
  )

export const staleWindow = () =>
  new ToolError(
    'That cursor describes an older snapshot of this transcript. Search again with session_list to find the message.',
  )

export const hitGone = (session: string) =>
  new ToolError(
    `That match is gone: ${session} has been rewritten since it was found. Search again with session_list, or read it without a cursor for its newest messages.`,
  )

export const hitBeyondBranchPoint = (session: string) =>
  new ToolError(
    `That match lies after the point at which this session branched from ${session}. Pass beyondBranchPoint to read what was said since.`,
  )

/**
 * The kind is a plain string, so a kind without a case of its own, such as `out-of-step`, gets the
 * last text, which suggests another search in a moment. The two named cases differ in what has to
 * happen first: a running session must stop and be read once, while for a stopped one a read
 * without a cursor is enough.
 */
export function hitNotOpenable(kind: string, session: string): ToolError {
  switch (kind) {
    case 'running-unnamed':
      return new ToolError(
        `That match can’t be opened while ${session} is running: this run keeps its messages in a log the search index does not number. Read it without a cursor for its newest messages, or search again with session_list once it has stopped and been read once, which saves its log under a lasting name.`,
      )
    case 'unnamed':
      return new ToolError(
        `That match can’t be opened yet: the saved log of ${session} has no lasting name, so the search index’s numbering of it may not hold. Read it without a cursor, which gives its log one, then search again with session_list.`,
      )
    default:
      return new ToolError(
        `That match can’t be opened yet: the log of ${session} and the search index are not in step. Search again with session_list in a moment, or read it without a cursor for its newest messages.`,
      )
  }
}

export const branchChanged = (session: string) =>
  new Error(
    `The conversation ${session} has changed or was reset since this session branched from it, so the messages it was branched at are no longer available. Pass beyondBranchPoint to read it as it is now.`,
  )

export type UnavailableReason = 'unreadable' | 'not-found'

/**
 * Returns bare text, which `assertReadable` wraps in a `ToolError`. Only `unreadable` invites
 * another try soon, because there the file was found.
 */
export function transcriptUnavailableMessage(session: string, reason: UnavailableReason): string {
  return reason === 'unreadable'
    ? `The transcript of session ${session} could not be read: Orvane located the file backing it but the read failed. The conversation is not lost — try again in a moment.`
    : `Orvane knows session ${session} but could not locate the file holding its conversation, so there is nothing to read. Read it again only after it replies; if it has replied before, the file is gone and reading again will not bring it back.`
}

/** Throws the reason why there is nothing to read, when the history knows one. */
export function assertReadable(session: string, transcriptStatus: string | undefined): void {
  if (transcriptStatus === undefined || transcriptStatus === 'ok') return
  // Any status other than `ok` and `unreadable`, for example `missing`, counts as a file that
  // could not be found.
  const reason = transcriptStatus === 'unreadable' ? 'unreadable' : 'not-found'
  throw new ToolError(transcriptUnavailableMessage(session, reason))
}
