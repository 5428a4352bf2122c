/*
 * Wakes a resting agent in a terminal for its unread inbox, either by typing a prompt or through a
 * helper, which is an extension or a waiting hook. `terminalInboxWakeStatus` decides whether and
 * by which way, and `wakeForInbox` acts on that and records the outcome. Both use notes on the run
 * about how long the helper has been unarmed and what it has missed, which steer later wakes
 * towards typing. While the `inbox-wake` timer runs, the session counts as in flight and gets no
 * second wake.
 */
import { isBusy, isResting } from '#common/session/state.ts'
import { settings } from '#contract/settings/values.ts'
import { sendThroughExtension } from './input/extension-prompts.ts'
import { typeTerminalPrompt } from './input/typed-send.ts'
import type { TerminalSession } from './terminal-session.ts'

/** How the inbox can wake the agent. `terminal`: not in the way it runs now. */
export type InboxWakeStatus =
  | { status: 'idle'; via: 'typed' | 'helper' }
  | { status: 'busy' | 'terminal'; reason: string }

/**
 * Asking has effects: past the early returns it updates `helperUnarmedSince`, and it may record a
 * `typed-blocked` event.
 */
export function terminalInboxWakeStatus(session: TerminalSession): InboxWakeStatus {
  const { id, adapter, run, services, state } = session
  const { db, hooks, times } = services
  const routes = adapter.terminalWakeRoutes ?? []
  if (!run.hasWorkspaceMcp) return { status: 'terminal', reason: 'no-inbox-tools' }
  if (routes.length === 0) return { status: 'terminal', reason: 'no-wake-route' }
  if (session.activityUnconfirmed) return { status: 'busy', reason: 'activity-unconfirmed' }
  if (state === 'spawning' || isBusy(state)) return { status: 'busy', reason: 'mid-turn' }
  if (!isResting(state) || !session.takesInput) return { status: 'terminal', reason: 'not-at-rest' }
  if (isInFlight(session)) return { status: 'busy', reason: 'in-flight' }

  const isArmed = run.inboxWakeHook && (hooks.inboxWakeArmed(id) || hooks.takesInboxPrompts(id))
  // Keeps the moment at which the helper was first found unarmed, and forgets it once the helper
  // is armed.
  run.helperUnarmedSince = run.inboxWakeHook && !isArmed ? (run.helperUnarmedSince ?? Date.now()) : undefined
  // Only a value of exactly `false` turns typing off; undefined leaves it on.
  const mayType = routes.includes('typed') && db.getSettingParsed(settings['general.terminal-typed-wake'].key) !== false
  const blocked = mayType ? typedWakeBlocker(session) : undefined
  if (blocked) db.recordInboxWakeEvent(id, 'typed-blocked', { reason: blocked })
  // Without a noted time, `Infinity` makes the difference negative, so the helper is not late. If
  // it was found unarmed at 10,000 ms and the limit were 5,000 ms, it would be late from 15,000 ms
  // on.
  const isHelperLate = Date.now() - (run.helperUnarmedSince ?? Infinity) >= times.helperUnarmedMs
  const prefersTyping = !run.inboxWakeHook || run.helperMissedThrough !== undefined || isHelperLate
  if (mayType && !blocked && prefersTyping) return { status: 'idle', via: 'typed' }
  // Also reached by an armed helper that missed an earlier wake, when typing is blocked or off.
  if (isArmed) return { status: 'idle', via: 'helper' }
  if (run.inboxWakeHook) return { status: 'busy', reason: 'helper-not-armed' }
  // Only a run without a wake hook gets here. `off` means that typing is not among the routes or
  // is switched off.
  return { status: 'terminal', reason: blocked ?? 'off' }
}

/**
 * A staged prompt counts here only once it is submitted. Before that it blocks typing alone,
 * through `typedWakeBlocker`.
 */
const isInFlight = ({ run, heldUnattended, sendingHeld, retainedPrompt }: TerminalSession) =>
  run.timers.has('inbox-wake') ||
  run.timers.has('extension-prompt') ||
  run.inputQueue.hasPending ||
  !run.inputQueue.isOpen ||
  heldUnattended.length > 0 ||
  sendingHeld !== undefined ||
  retainedPrompt?.submitted === true

/**
 * These reasons stop only the typed way; an armed helper can still be used, since it goes past the
 * input line.
 */
function typedWakeBlocker({ run, retainedPrompt, activityConfirmed, adapter }: TerminalSession): string | undefined {
  if (run.draftLine.dirty) return 'draft'
  if (retainedPrompt) return 'staged-prompt'
  // A program that seems to rest may show a dialog, unless it tells of them or its screen does.
  const tellsOfDialogs = (activityConfirmed && adapter.hooks?.reportsWaiting !== false) || adapter.terminalKeyFocus
  return tellsOfDialogs ? undefined : 'dialogs-unknown'
}

export async function wakeForInbox(session: TerminalSession): Promise<'released' | 'skipped'> {
  const { id: sessionId, run, services } = session
  const { db, inbox, logger, times } = services
  const status = terminalInboxWakeStatus(session)
  if (status.status !== 'idle') logger.debug('inbox wake skipped', { sessionId, ...status })
  const pointer = status.status === 'idle' && inbox.pointerFor(sessionId)
  if (!pointer) return 'skipped'

  const { via } = status
  const { unread, throughId } = pointer
  // The timer is cleared when the turn begins.
  run.timers.set('inbox-wake', times.inFlightMs, () => {
    // The time ran out although the helper had accepted, so it is noted as missed and the next
    // status prefers typing.
    if (via === 'helper') run.helperMissedThrough = throughId
    run.sentPrompt = undefined
    inbox.recheckOwedWake(sessionId)
  })
  const outcome = await (via === 'typed' ? typeInboxWake(session) : releaseHelper(session, unread)).catch(
    (err: unknown) => {
      // Otherwise a failed send would keep the session in flight until the time ran out.
      run.timers.clear('inbox-wake')
      throw err
    },
  )
  if (!('reason' in outcome)) {
    logger.info('inbox wake released', { sessionId, unread, throughId, via, ...outcome })
    db.recordInboxWakeEvent(sessionId, 'terminal-released', { via, throughId, ...outcome })
    // Gives the helper another chance; with the note left in place, typing would stay preferred.
    if (via === 'typed') run.helperMissedThrough = undefined
    return 'released'
  }
  const { reason } = outcome
  run.timers.clear('inbox-wake')
  // A refusal counts as a miss just like a timeout. A failed typed wake leaves the note as it was.
  if (via === 'helper') run.helperMissedThrough = throughId
  logger.info(via === 'typed' ? 'inbox wake not typed' : 'inbox wake not taken', { sessionId, unread, reason })
  db.recordInboxWakeEvent(sessionId, 'terminal-not-taken', { reason, via })
  return 'skipped'
}

type WakeOutcome = { waiter?: string } | { reason: string }

const pointerOnly = { text: '', inboxOnly: true }

async function typeInboxWake(session: TerminalSession): Promise<WakeOutcome> {
  const outcome = await session.run.inputQueue.enqueue(() => typeTerminalPrompt(session, pointerOnly))
  return outcome === 'submitted' ? {} : { reason: outcome === 'dropped' ? 'submit-dropped' : 'not-accepted' }
}

/**
 * The hook is released only if the extension certainly did not get the prompt. An unknown receipt
 * counts as sent, so the agent is not woken by both.
 */
async function releaseHelper(session: TerminalSession, count: number): Promise<WakeOutcome> {
  if (await sendThroughExtension(session, pointerOnly)) return { waiter: 'extension' }
  const release = await session.services.hooks.releaseInboxWake(session.id, { count })
  return release.released ? { waiter: release.waiter } : { reason: release.reason }
}
