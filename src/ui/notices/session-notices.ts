/*
 * Turns successive session lists into notices for waiting requests, ended turns and failing
 * retries, and withdraws them again. The function that createSessionNotices returns keeps the
 * previous list and hands just the changed records to three followers. Each follower compares a
 * record with what it remembers of that session, updates this memory, and raises nothing while the
 * person watches the session. The raise functions then check the preferences for the category,
 * build the text and hand over to showNotification. The first list fills the memory and raises no
 * request notice, so all lists must go in order to the same returned function.
 */
import {
  decideOnChange,
  descriptors,
  isInTransition,
  kindOfRequest,
  requestNoticeKey,
  snapshotOf,
  type SessionSnapshot,
} from '#common/attention/notice-rule.ts'
import { hasGoneOnAfter, isUnread } from '#common/session/activity.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { cleanNoticeText, isShownWhole } from '#common/text/notice-text.ts'
import type { NotificationKind } from '#contract/settings/notifications.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { showSession } from '#ui/foundation/routes/show-task.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { turnRetryBodyLines, turnRetryState } from '#ui/session/transcript/stream/turn-retry/card.ts'
import { isSessionViewed } from '#ui/session/view/actions/seen.ts'
import { approvalLabel, attentionNotice } from '#ui/session/view/status/attention.ts'
import { showNotification, withdrawNotification } from '#ui/shell/notifications/show-notification.ts'
import { attentionToastMs, isToldOf, isWatched, noticeTitle, type NoticeContext } from './notice-context.ts'
import { permissionAnswerActions } from './permission-actions.ts'
import { pendingRequestOf, sessionAttentionChanges, turnRetryNoticeState } from './session-attention.ts'

type Sessions = readonly SessionRecord[]

const retryKey = (sessionId: string) => `retry:${sessionId}`
const turnKey = (sessionId: string) => `turn:${sessionId}`

/** Notifies the person of what single sessions want and do. What was so before the page opened is no news. */
export function createSessionNotices(readContext: () => NoticeContext) {
  // Session id to the request whose notice was raised. The notice is wanted only while its entry
  // stands: stillWanted turns false once the entry is removed or names another request.
  const claims = new Map<string, string>()
  const seen = new Map<string, string>()
  // A missing entry means unknown, which differs from false: turnRetryNoticeState raises only on a
  // change from false, so a retry already failing at first sight stays silent.
  const retries = new Map<string, boolean>()
  const snapshots = new Map<string, SessionSnapshot>()
  /** Sessions whose notice goes when their reply is read. */
  const unread = new Set<string>()
  let known = new Map<string, SessionRecord>()
  let hasStarted = false

  function followRequests(roster: Sessions, previousRoster: Sessions) {
    for (const change of sessionAttentionChanges({ roster, claims, seen, previousRoster })) {
      switch (change.kind) {
        case 'raise': {
          const { session } = change
          const { requestId } = pendingRequestOf(session)!
          // The remember change that follows is still carried out, so a request skipped at the
          // start or while watched counts as seen and isn't raised later just because the person
          // looks away.
          if (!hasStarted || isWatched(readContext(), session)) break
          // Claimed before raising, since the stillWanted callback looks the claim up. When one
          // request replaces another, the retract comes earlier in the list and so can't delete
          // this new claim.
          claims.set(session.id, requestId)
          raiseRequest(
            readContext(),
            session,
            () => claims.get(session.id) === requestId && !isWatched(readContext(), session),
          )
          break
        }
        case 'retract':
          if (claims.delete(change.sessionId)) withdrawNotification(requestNoticeKey(change.sessionId))
          break
        case 'remember':
          if (change.requestId === undefined) seen.delete(change.sessionId)
          else seen.set(change.sessionId, change.requestId)
          break
        case 'forget':
          seen.delete(change.sessionId)
      }
    }
  }

  function withdrawReply(sessionId: string) {
    if (unread.delete(sessionId)) withdrawNotification(turnKey(sessionId))
  }

  function followTurns(roster: Sessions) {
    for (const session of roster) {
      // Skipped without storing a snapshot, so the next record that gets through is compared with
      // the last one stored. A session that goes from running through a transition to its end is
      // judged as going from running to its end.
      if (isInTransition(session) || session.limitOutcome?.kind === 'deciding') continue
      const before = snapshots.get(session.id)
      const after = snapshotOf(session)
      snapshots.set(session.id, after)
      const { lastStopReason, quietLanding: isQuietLanding, limitOutcome, turnRetryEnded } = session
      const { raise } = decideOnChange({ before, after, lastStopReason, isQuietLanding })
      const isOfLimit = limitOutcome && !hasGoneOnAfter(limitOutcome, session)
      // Only errors are set aside, and a reply still passes. It concerns an error with a limit
      // outcome that the session hasn't gone on after, and one whose retries ended as stopped.
      const isSetAside = raise === 'error' && (isOfLimit || turnRetryEnded?.reason === 'stopped')
      const isOfTurn = raise === 'reply' || raise === 'error'
      // Whoever also hears of the task in front of them has read its reply before they could see the notice.
      const goesWhenRead = isUnread(session) && !readContext().preferences.watchedTask
      if (goesWhenRead) unread.add(session.id)
      else withdrawReply(session.id)
      if (!isOfTurn || isSetAside || isWatched(readContext(), session)) continue
      raiseTurnEnd(readContext(), session, raise, () => !goesWhenRead || unread.has(session.id))
    }
  }

  function followRetries(roster: Sessions) {
    for (const session of roster) {
      const { raised, raise, withdraw } = turnRetryNoticeState(retries.get(session.id), session)
      // An undefined result leaves the state unknown during the first list. From the second list
      // on it counts as not raised, so a retry that fails later can be told of.
      if (raised !== undefined) retries.set(session.id, raised)
      else if (hasStarted) retries.set(session.id, false)
      if (withdraw) withdrawNotification(retryKey(session.id))
      if (raise && !isWatched(readContext(), session)) raiseRetry(readContext(), session)
    }
  }

  return function follow(sessions: Sessions) {
    const roster = sessions.filter(({ archived, external }) => !archived && !external)
    // Records are compared by identity: a session counts as changed when its object was replaced,
    // and an update in place would be missed.
    const changed = roster.filter((session) => known.get(session.id) !== session)
    const before = known
    known = new Map(roster.map((session) => [session.id, session]))
    const gone = [...before.values()].filter(({ id }) => !known.has(id))
    // Only departed sessions go in as the previous roster. sessionAttentionChanges retracts for
    // each id there that isn't among the changed, so passing the whole old list would withdraw the
    // notices of unchanged sessions.
    followRequests(changed, gone)
    followTurns(changed)
    followRetries(changed)
    for (const { id } of gone) {
      withdrawReply(id)
      snapshots.delete(id)
      retries.delete(id)
    }
    hasStarted = true
  }
}

const show =
  (context: NoticeContext, { id: sessionId, taskId }: SessionRecord, requestId?: string) =>
  () =>
    logFailure('showing a session', showSession(context.router, { sessionId, taskId, ...(requestId && { requestId }) }))

/** What all notices of a session have in common. */
function noticeOf(context: NoticeContext, session: SessionRecord, kind: NotificationKind, status: string) {
  const { queryClient, preferences } = context
  const { title, context: place } = noticeTitle(queryClient, session, status)
  const request = {
    title,
    channels: preferences[kind],
    // The desktop keeps back what happens in front of the person, unless they want to hear of that too.
    force: preferences[kind].desktop && isSessionViewed(session.id),
    silent: !preferences.sound,
    onClick: show(context, session),
    target: { sessionId: session.id, ...(session.taskId && { taskId: session.taskId }) },
  }
  return { request, place }
}

function raiseRequest(context: NoticeContext, session: SessionRecord, stillWanted: () => boolean): void {
  const pending = pendingRequestOf(session)
  if (!pending) return
  const { category, status } =
    pending.kind === 'approval'
      ? ({ category: 'approvals', status: approvalLabel(session.awaitingApproval ?? '') } as const)
      : descriptors[kindOfRequest(pending)]
  if (!isToldOf(context, category)) return

  const exposed = 'pending' in pending ? pending.pending : undefined
  const notice = exposed && attentionNotice(exposed, translate)
  // The first text that isn't empty wins, so an empty notice body falls through to the blocking
  // message, and then to the adapter name and label.
  const text = notice?.body || session.blockedOn?.message || `${session.adapterName} · ${session.label}`
  // What the notice shows only in part can be denied there, but not allowed.
  const isWhole = !notice?.isPartial && isShownWhole(text)
  const given = exposed?.answerInTerminal ? undefined : notice?.answer
  const answer = given && (isWhole ? given : { reject: given.reject })
  const view = show(context, session, exposed?.requestId)
  const answerable = { requestId: pending.requestId, ...(answer && { answer }) }
  const actions = permissionAnswerActions(context.client, session.id, answerable, view)
  const { request, place } = noticeOf(context, session, category, translate(status))
  // The groupKey is the one that a retract withdraws, while the eventKey adds the request id to
  // tell successive requests of a session apart. The osActions hold only the in-place actions; the
  // toast gets them all.
  void showNotification({
    ...request,
    body: cleanNoticeText(text),
    groupKey: requestNoticeKey(session.id),
    eventKey: `${requestNoticeKey(session.id)}:${pending.requestId}`,
    onClick: view,
    target: { ...request.target, ...(exposed && { requestId: exposed.requestId }) },
    stillWanted,
    toast: { variant: 'warning', context: place, message: cleanNoticeText(text), actions, duration: attentionToastMs },
    osActions: actions.flatMap(({ label, effect, onClick }) =>
      effect === 'in-place' ? [{ label, run: () => void onClick() }] : [],
    ),
  })
}

function raiseTurnEnd(
  context: NoticeContext,
  session: SessionRecord,
  kind: 'reply' | 'error',
  stillWanted: () => boolean,
) {
  const { category, status } = descriptors[kind]
  if (!isToldOf(context, category)) return
  const { request, place } = noticeOf(context, session, category, translate(status))
  const text = (kind === 'error' && session.lastError?.message) || `${session.adapterName} · ${session.label}`
  // The eventKey carries the time of the last state change, or of the last activity if there is
  // none, so turns that end at different times differ in key though they share the session's
  // group.
  void showNotification({
    ...request,
    body: cleanNoticeText(text),
    groupKey: turnKey(session.id),
    eventKey: `${turnKey(session.id)}:${session.lastStateChangeAt ?? session.lastActiveAt}`,
    stillWanted,
    toast: { variant: kind === 'error' ? 'error' : 'info', context: place, message: text },
  })
}

function raiseRetry(context: NoticeContext, session: SessionRecord): void {
  if (!isToldOf(context, 'errors')) return
  const { request, place } = noticeOf(context, session, 'errors', translate('notification.turnRetry.status'))
  // One reading of the clock serves both calls, so the state and its lines are worked out for the
  // same moment.
  const now = Date.now()
  const state = turnRetryState(session, now, true)
  const text = state ? turnRetryBodyLines(translate, state, session.adapterName, now).join(' ') : session.label
  void showNotification({
    ...request,
    body: cleanNoticeText(text),
    groupKey: retryKey(session.id),
    eventKey: retryKey(session.id),
    toast: { variant: 'warning', context: place, message: text },
  })
}
