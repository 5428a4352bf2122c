/*
 * Turns changes of session records into notices that are raised or withdrawn in a schedule. `note`
 * compares a record's snapshot with the one kept in `sessions` and lets `decideOnChange` choose. A
 * request gets a key under its session, a finished or failed turn one for its task, so a later
 * turn takes the same key. A reply is read before its notice is raised, and `latestTurns` drops a
 * reading that a newer turn has overtaken. Keys in the schedule may be older than this object, so
 * `findPushed` and `noteAll` match them with the sessions.
 */
import { hash } from 'node:crypto'
import {
  decideOnChange,
  descriptors,
  isInTransition,
  snapshotOf,
  type DescriptorKind,
  type SessionSnapshot,
  type WaitingRequest,
} from '#common/attention/notice-rule.ts'
import { hasGoneOnAfter, isUnread } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import { cleanNoticeText } from '#common/text/notice-text.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { permissionOffer } from './answer-offers.ts'
import type { NoticeSchedule } from './notice-schedule.ts'
import type { WordsFor } from './notice-words.ts'

interface SessionNoticeOptions {
  schedule: NoticeSchedule
  wordsFor: WordsFor
  readLastReply: (sessionId: string) => Promise<string>
  logger: ScopedLogger
}

interface TrackedSession {
  taskId: string
  snapshot: SessionSnapshot
  /** Whether its last reply is unread, also while its agent sleeps. */
  isReplyUnread: boolean
  /** The request about which a notice is shown. */
  pushedRequestId?: string
  /** Whether its error is announced only if the session can't continue after a usage limit. */
  hasDeferredError?: boolean
}

/**
 * The key of a notice about a request. It is hashed, because a program's request id contains its message, which may be
 * of any length.
 */
const requestKey = (sessionId: string, requestId: string) =>
  `${keyPrefixOf(sessionId)}${hash('sha256', requestId, 'base64url').slice(0, 16)}`
/**
 * For session `s1`, a key is `req:s1:` and 16 characters of the hash. Splitting it at the colons
 * gives `s1` back, as long as a session id contains no colon. The colon at the end keeps `s1` from
 * matching the keys of `s12`.
 */
const keyPrefix = 'req:'
const keyPrefixOf = (sessionId: string) => `${keyPrefix}${sessionId}:`
const sessionIdOf = (key: string) => key.split(':')[1]!
const doneKey = (taskId: string) => `done:${taskId}`

/** Sends a notice when an agent waits, has finished or has failed. */
export function createSessionNotices({ schedule, wordsFor, readLastReply, logger }: SessionNoticeOptions) {
  const sessions = new Map<string, TrackedSession>()
  /** The finished turns whose reply is being read, by task. A later turn replaces an earlier one. */
  const latestTurns = new Map<string, symbol>()

  // Withdraws by prefix, so that notices raised before the session was tracked go too. Clearing
  // `pushedRequestId` also makes `isCurrent` of a raised request false.
  function retract(sessionId: string) {
    for (const key of schedule.listKeys(keyPrefixOf(sessionId))) schedule.withdraw(key)
    const tracked = sessions.get(sessionId)
    if (tracked) tracked.pushedRequestId = undefined
  }

  /**
   * The request about which the last back end may have sent a notice, when a session is seen for the first time. It may
   * be answered by now.
   */
  function findPushed(sessionId: string, request: WaitingRequest | undefined): string | undefined {
    const keys = schedule.listKeys(keyPrefixOf(sessionId))
    if (request && keys.includes(requestKey(sessionId, request.requestId))) return request.requestId
    for (const key of keys) schedule.withdraw(key)
    return undefined
  }

  function recheckDone(taskId: string) {
    // A task without a notice, or a notice without `isCurrent`, gives undefined here and is left
    // alone.
    if (schedule.find(doneKey(taskId))?.isCurrent?.() === false) schedule.withdraw(doneKey(taskId))
  }

  function forget(sessionId: string) {
    const tracked = sessions.get(sessionId)
    retract(sessionId)
    // The session has to be gone before `recheckDone`, because `isCurrent` of the task's notice
    // looks through `sessions` for an unread reply.
    sessions.delete(sessionId)
    if (tracked) recheckDone(tracked.taskId)
  }

  function raiseRequest(record: SessionRecord, tracked: TrackedSession, kind: DescriptorKind, request: WaitingRequest) {
    const { category, status, icon } = descriptors[kind]
    const words = wordsFor(category)
    if (!words) return
    const { requestId, pending } = request
    const offered = pending && permissionOffer(record.id, pending)
    tracked.pushedRequestId = requestId
    schedule.raise({
      key: requestKey(record.id, requestId),
      kind: 'request',
      title: words.title(tracked.taskId, status),
      body: words.body(offered?.text ?? (requestText(record, request, words.t) || record.label), record),
      icon,
      target: {
        taskId: tracked.taskId,
        sessionId: record.id,
        ...(pending && { requestId: pending.requestId }),
      },
      // `note` keeps updating this same object, so the notice is no longer current once another
      // request is pushed or the session is retracted.
      isCurrent: () => tracked.pushedRequestId === requestId,
      answer: offered?.offer,
    })
  }

  async function raiseDone(record: SessionRecord, { taskId, snapshot }: TrackedSession, kind: DescriptorKind) {
    const { category, status, icon } = descriptors[kind]
    if (!wordsFor(category)) return
    // A fresh symbol equals no other, so after the reading it tells whether this turn is still the
    // task's latest. An error reads nothing and runs through without a pause, yet it overtakes a
    // reply that is still being read.
    const turn = Symbol('turn')
    latestTurns.set(taskId, turn)
    // If the state isn't `unread` at this point, the notice stays current whatever is read later.
    // Otherwise one unread session of the task is enough to keep it, even if another session
    // raised it.
    const withdrawWhenRead = snapshot.state === 'unread'
    const isCurrent = () =>
      !withdrawWhenRead || sessions.values().some((each) => each.taskId === taskId && each.isReplyUnread)

    let text = record.lastError?.message ?? ''
    if (kind === 'reply') {
      text = await readLastReply(record.id).catch((err: unknown) => {
        logger.warn('reading the closing reply failed', { sessionId: record.id, err })
        return ''
      })
    }
    if (latestTurns.get(taskId) !== turn) return
    latestTurns.delete(taskId)
    // The words, the session and the unread state are looked up again, as they may have changed
    // while the reply was read.
    const words = wordsFor(category)
    if (!words || !sessions.has(record.id) || !isCurrent()) return
    schedule.raise({
      key: doneKey(taskId),
      kind: 'done',
      title: words.title(taskId, status),
      body: cleanNoticeText(text) || cleanNoticeText(record.label),
      icon,
      target: { taskId, sessionId: record.id },
      isCurrent,
    })
  }

  function raise(record: SessionRecord, tracked: TrackedSession, kind: DescriptorKind) {
    const { request } = tracked.snapshot
    if (request) return raiseRequest(record, tracked, kind, request)
    raiseDone(record, tracked, kind).catch((err: unknown) =>
      logger.warn('raising a finished turn failed', { sessionId: record.id, err }),
    )
  }

  function note(record: SessionRecord) {
    const { id, taskId, limitOutcome, lastStopReason, quietLanding: isQuietLanding } = record
    // A stop may be a sleep, and only what follows tells.
    const hasEnded = record.state === 'terminated' && !record.stopping
    if (hasEnded || record.archived || !taskId || record.external) return forget(id)
    const known = sessions.get(id)
    const isDeciding = limitOutcome?.kind === 'deciding'
    // An error that was set aside is settled once the outcome is no longer `deciding`: it is
    // announced if there is no outcome at all, and dropped if there is one of another kind.
    if (known?.hasDeferredError && !isDeciding) {
      known.hasDeferredError = false
      if (!limitOutcome && record.lastError) raise(record, known, 'error')
    }
    // One that is found again after a restart may still ask.
    if (isInTransition(record)) return known && retract(id)

    const after = snapshotOf(record)
    const before = known?.snapshot
    // For a known session its own field counts, even when it is undefined. The schedule is
    // searched only at first sight.
    const pushedRequestId = known ? known.pushedRequestId : findPushed(id, after.request)
    const decision = decideOnChange({ before, after, lastStopReason, isQuietLanding, pushedRequestId })
    const isReplyUnread = isUnread(record) && !isBusy(after.state)
    // Changes the known object in place: `isCurrent` of a raised request holds on to it, and
    // `hasDeferredError`, which isn't listed here, has to survive.
    const tracked = Object.assign(known ?? {}, {
      taskId,
      snapshot: after,
      isReplyUnread,
      pushedRequestId,
    }) as TrackedSession
    sessions.set(id, tracked)
    // Has to follow the assignment, which would put the old `pushedRequestId` back, and precede
    // the raise, whose new notice it would withdraw.
    if (decision.retract) retract(id)
    const isOfLimit = limitOutcome && !hasGoneOnAfter(limitOutcome, record)
    const isErrorSetAside = decision.raise === 'error' && (isOfLimit || record.turnRetryEnded?.reason === 'stopped')
    // Only an outcome that is still `deciding` leaves the error to be announced later. After a
    // stopped retry or a settled limit this stores false, and the error stays unannounced.
    if (isErrorSetAside) tracked.hasDeferredError = isDeciding
    if (decision.raise && !isErrorSetAside) raise(record, tracked, decision.raise)
    else recheckDone(taskId)
  }

  return {
    note,
    noteAll(records: readonly SessionRecord[]) {
      const listed = new Set(records.map(({ id }) => id))
      // Sessions known only by a key in the schedule count too, so the request notices of one that
      // vanished before this object existed are withdrawn.
      const known = new Set([...sessions.keys(), ...schedule.listKeys(keyPrefix).map(sessionIdOf)])
      for (const id of known) if (!listed.has(id)) forget(id)
      for (const record of records) note(record)
    },
    countWaiting: () => sessions.values().reduce((count, { snapshot }) => count + (snapshot.request ? 1 : 0), 0),
  }
}

/**
 * The result may be undefined or empty, for example for a question without entries. `raiseRequest`
 * then shows the label of the record.
 */
function requestText({ blockedOn }: SessionRecord, { pending }: WaitingRequest, t: Translator): string | undefined {
  if (!pending) return blockedOn?.message
  if (pending.kind === 'plan') return pending.summary || t('notification.plan.unnamed')
  if (pending.kind === 'question') {
    return pending.source === 'acp' ? pending.summary : pending.questions?.[0]?.question
  }
  if (pending.source === 'acp') return pending.description || pending.title || pending.detail
  return pending.toolCall?.title || pending.toolName
}
