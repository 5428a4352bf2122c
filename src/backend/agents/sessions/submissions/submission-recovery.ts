// oxlint-disable-next-line no-restricted-imports -- the files are our own
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '#common/json/read.ts'
import { isSessionId } from '#common/records/session-id.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ShownSubmissionAttempt } from '#common/session/session-requests.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { SessionNotFoundError } from '../manager/session-errors.ts'
import {
  isAttemptId,
  readSubmissionAttempt,
  validateSubmissionAttempt,
  type SubmissionAttempt,
  type SubmissionState,
} from './submission-attempts.ts'

/** An attempt as it is handed in; other origins than `staged_prompt` are not kept. */
export interface NewSubmissionAttempt {
  attemptId: string
  text: string
  /**
   * An empty list is stored as if there were none.
   */
  attachments?: PromptAttachment[]
  outcome: SubmissionState
  origin?: string
  /**
   * Only true is kept; false is the same as leaving it out.
   */
  restored?: boolean
  reviewItemIds?: string[]
  rejectionReason?: string
}

/** The prompts whose way into an agent's terminal is not certain, in one file for each session. */
export interface TerminalSubmissionRecovery {
  /** @uncalled */
  isAttemptId(value: unknown): value is string
  list(sessionId: string): ShownSubmissionAttempt[]
  /** Adds the attempt, or replaces the one with its id. `replacesAttemptId` names one that it was made from. */
  save(sessionId: string, attempt: NewSubmissionAttempt, options?: { replacesAttemptId?: string }): void
  /**
   * Without a matching attempt, nothing is written and no event is sent.
   */
  clear(sessionId: string, attemptId: string): void
  clearAllTerminalSubmissions(sessionId: string): void
  /** Notes what is now known of the fate of an attempt. Never fails. */
  settle(sessionId: string, attemptId: string, outcome: 'delivered' | SubmissionState): void
}

/**
 * Creating it tidies the folder at once, but a session's file is read only when its attempts are
 * first needed. From then on the list in memory is what counts, and each change goes to the file,
 * the memory and the listeners in that order.
 */
export function createTerminalSubmissionRecovery({
  database,
  events,
  log,
  dataDir,
  attachmentRoot = join(dataDir, 'attachments'),
}: {
  database: Pick<AppDatabase, 'getSessionMetadata'>
  events: BackendEventEmitter
  log: ScopedLogger
  dataDir: string
  /** The folder that holds one folder of attachments for each session. */
  attachmentRoot?: string
}): TerminalSubmissionRecovery {
  const folder = join(dataDir, 'terminal-submissions')
  // The lists are never changed in place: `filter`, `with` and spreading make new ones, so a
  // failed write leaves the old list intact.
  const known = new Map<string, SubmissionAttempt[]>()

  // Must come before the folder is read, since on a first start it doesn't exist. The mode keeps
  // other users of the machine out.
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  for (const fileName of readdirSync(folder)) {
    const sessionId = fileName.replace(/\.json$/, '')
    // `s1.json` stays only while `s1` has a record in the database. Names that are no session id
    // go too, even if they are folders.
    if (!isSessionId(sessionId) || !database.getSessionMetadata(sessionId)) {
      rmSync(join(folder, fileName), { recursive: true })
    }
  }

  const pathOf = (sessionId: string) => join(folder, `${sessionId}.json`)

  function attemptsOf(sessionId: string): SubmissionAttempt[] {
    // The id becomes part of a path, so one such as `../s1` gets an empty list before any file is
    // touched.
    if (!isSessionId(sessionId)) return []
    // Runs once for each session. If reading or rewriting throws, nothing is remembered and the
    // next call tries again.
    return known.getOrInsertComputed(sessionId, () => {
      // A missing file counts as `[]`, which equals the text of an empty list, so merely listing a
      // session creates no file.
      const text = readIfPresent(pathOf(sessionId)) ?? '[]'
      const stored = parseJson(text)
      const attempts = (Array.isArray(stored) ? stored : [])
        .flatMap((attempt: unknown) => readSubmissionAttempt(attempt, sessionId, attachmentRoot) ?? [])
        // Whoever was typing it went away with the back end, and nobody saw how far it got.
        .map((attempt) => (attempt.state === 'sending' ? { ...attempt, state: 'uncertain' as const } : attempt))
      // An older attachment has become a file; it must not become another one at every start.
      if (JSON.stringify(attempts) !== text) write(sessionId, attempts)
      return attempts
    })
  }

  function write(sessionId: string, attempts: SubmissionAttempt[]) {
    // No attempts means no file. `force` lets this pass when there was none.
    if (attempts.length === 0) rmSync(pathOf(sessionId), { force: true })
    else replacePrivateFileSync(pathOf(sessionId), JSON.stringify(attempts))
  }

  function store(sessionId: string, attempts: SubmissionAttempt[]) {
    // Writing comes first: if it fails, memory still matches the old file and nobody is told. The
    // event comes last, so a listener that asks for the list gets the new one.
    write(sessionId, attempts)
    known.set(sessionId, attempts)
    events.emit('terminal-submission-recovery-changed', { sessionId, attempts: attempts.map(toShown) })
  }

  function remove(sessionId: string, isRemoved: (attempt: SubmissionAttempt) => boolean) {
    const attempts = attemptsOf(sessionId)
    const kept = attempts.filter((attempt) => !isRemoved(attempt))
    // A list of the same length means that nothing matched, and then neither the file nor the
    // listeners are bothered.
    if (kept.length < attempts.length) store(sessionId, kept)
  }

  return {
    isAttemptId,
    list: (sessionId) => attemptsOf(sessionId).map(toShown),
    save(sessionId, { attemptId, text, outcome, ...attempt }, { replacesAttemptId } = {}) {
      if (!isSessionId(sessionId) || !database.getSessionMetadata(sessionId)) throw new SessionNotFoundError(sessionId)
      const { attachments, reviewItemIds, rejectionReason, origin, restored } = attempt
      const saved: SubmissionAttempt = {
        sessionId,
        attemptId,
        state: outcome,
        payload: { prompt: text, ...(attachments?.length && { attachments }), ...(reviewItemIds && { reviewItemIds }) },
        ...(rejectionReason !== undefined && { rejectionReason }),
        ...(origin === 'staged_prompt' && { origin }),
        ...(restored === true && { restored }),
      }
      // Reading applies the same check, so an attempt that would be dropped at the next start is
      // refused here, before anything is written.
      validateSubmissionAttempt(saved)
      // The replaced attempt goes before the place is sought. With `a1` and `b1` stored, saving
      // `a2` in place of `a1` gives `b1`, `a2`, while saving `b1` again keeps it second.
      const others = attemptsOf(sessionId).filter((other) => other.attemptId !== replacesAttemptId)
      const place = others.findIndex((other) => other.attemptId === attemptId)
      store(sessionId, place === -1 ? [...others, saved] : others.with(place, saved))
    },
    clear: (sessionId, attemptId) => remove(sessionId, (attempt) => attempt.attemptId === attemptId),
    clearAllTerminalSubmissions: (sessionId) => remove(sessionId, () => true),
    settle(sessionId, attemptId, outcome) {
      try {
        // `delivered` is not a state that is stored: the prompt has arrived, so there is nothing
        // left to offer again.
        if (outcome === 'delivered') {
          remove(sessionId, (attempt) => attempt.attemptId === attemptId)
          return
        }
        const attempts = attemptsOf(sessionId)
        // An attempt that already has this outcome is not found, so repeating a call writes and
        // announces nothing.
        const place = attempts.findIndex((attempt) => attempt.attemptId === attemptId && attempt.state !== outcome)
        if (place !== -1) store(sessionId, attempts.with(place, { ...attempts[place]!, state: outcome }))
      } catch (err) {
        // Catches failed reads and writes as well as errors thrown by listeners. In the last case
        // the change has already been stored.
        log.warn('settling a terminal submission failed', { sessionId, err })
      }
    },
  }
}

/**
 * Pages get names, types and sizes but no paths. The rejection reason stays in the file and isn't
 * passed on either.
 */
function toShown({ attemptId, state, payload, origin, restored }: SubmissionAttempt): ShownSubmissionAttempt {
  const { prompt, attachments, reviewItemIds } = payload
  return {
    attemptId,
    text: prompt,
    ...(attachments && {
      attachments: attachments.map(({ name, mimeType, path }) => {
        // Measured anew at each call. A file deleted since then counts 0 bytes instead of making
        // the whole list fail.
        return { name, mimeType, bytes: statSync(path, { throwIfNoEntry: false })?.size ?? 0 }
      }),
    }),
    outcome: state,
    ...(origin && { origin }),
    ...(restored && { restored }),
    ...(reviewItemIds && { reviewItemIds }),
  }
}

function readIfPresent(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch (err) {
    if (isMissing(err)) return undefined
    // Any other error must not pass for an empty session, or the next save would overwrite
    // attempts that are still in the file.
    throw err
  }
}
