/*
 * Sets up three ways to ask a window something on behalf of an agent: a decision on an action in
 * the interface, a change of a setting, and browser operations. Each has its own broker and event,
 * so a request id counts only in the broker that issued it. The guards here decide which answers
 * the brokers accept.
 */
import { isRecord } from '#common/json/read.ts'
import {
  uiDecisions,
  type SettingApplyOutcome,
  type UiAction,
  type UiDecision,
} from '#common/page-requests/page-requests.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ServiceContext } from '../services.ts'
import { createBrowserHosts } from './browser-hosts.ts'
import { createRequestBroker } from './request-broker.ts'

const uiTimeoutMs = 5_000
/** The limit for changing a setting. The window reads and writes it before it answers, perhaps on another machine. */
const settingApplyTimeoutMs = 10_000

const isUiDecision = (answer: unknown): answer is UiDecision => uiDecisions.some((decision) => decision === answer)

/**
 * An applied change must name the previous value, and a refused one its reason. With { applied:
 * true } alone the broker goes on waiting for a valid answer, up to its limit.
 */
const isSettingApplyOutcome = (answer: unknown): answer is SettingApplyOutcome =>
  isRecord(answer) &&
  (answer.applied === true
    ? typeof answer.previous === 'string'
    : answer.applied === false && typeof answer.reason === 'string')

/** Sends agents' requests to the window of the person who talks to them. */
export function createPageRequests(
  { db, onRelease }: Pick<ServiceContext, 'db' | 'onRelease'>,
  events: BackendEventEmitter,
) {
  const ui = createRequestBroker<{ action: UiAction }, UiDecision>({
    emit: (requestId, payload) => events.emit('ui-request', { requestId, ...payload }),
    isAnswer: isUiDecision,
    timeoutMs: uiTimeoutMs,
  })
  const settingApply = createRequestBroker<{ settingId: string; value: string }, SettingApplyOutcome>({
    emit: (requestId, payload) => events.emit('setting-apply-request', { requestId, ...payload }),
    isAnswer: isSettingApplyOutcome,
    timeoutMs: settingApplyTimeoutMs,
  })
  const browser = createBrowserHosts(events, (sessionId) => db.getSessionMetadata(sessionId)?.taskId)
  // Settles what still waits with null, so that no caller hangs until its time limit during a
  // shutdown.
  onRelease(() => {
    browser.dispose()
    ui.dispose()
    settingApply.dispose()
  })
  return { ui, settingApply, browser }
}
