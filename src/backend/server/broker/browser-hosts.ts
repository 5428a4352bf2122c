/*
 * Routes browser operations of agent sessions to windows, and turns every outcome into a result
 * instead of an exception. Windows report their tabs and focus, and `request` picks one from these
 * reports, sends the operation through a request broker and waits. The answer comes back through
 * `answer`, which the broker matches by request id and window. Two maps hold the state: the latest
 * report of each window, and the window each session used last.
 */
import { z } from 'zod'
import {
  browserLimits,
  operationTimeLimitMs,
  type BrowserCall,
  type BrowserError,
  type BrowserHostReport,
  type BrowserOperation,
  type PageOperationResult,
} from '#common/browser/operations.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRequestBroker } from './request-broker.ts'

/** The limit for what a window does by itself, with the way there and back. */
const windowTimeoutMs = 10_000

/**
 * Built at the first answer and then kept, so loading the module costs no schema.
 */
let answerSchema: z.ZodType | undefined
function isAnswer(answer: unknown): answer is PageOperationResult {
  answerSchema ??= buildAnswerSchema()
  // Only the verdict is used. The answer goes on as the window sent it, with any fields that the
  // schema doesn't name.
  return answerSchema.safeParse(answer).success
}

function buildAnswerSchema() {
  const tab = z.object({ tabId: z.string(), url: z.string() })
  const size = { width: z.number(), height: z.number() }
  const screenshot = z.object({ mimeType: z.literal('image/png'), data: z.string(), ...size }).optional()
  const snapshot = z.object({
    tree: z.string(),
    truncated: z.boolean(),
    consoleErrors: z.array(z.string()),
    screenshot,
  })
  // The literal of 'kind' decides which shape is checked, so a 'snapshot' without its tree fails
  // even if its tab is right.
  const result = z.discriminatedUnion('kind', [
    z.object({ kind: z.literal(['tab', 'value']), tab }),
    z.object({ kind: z.literal('tabs'), tabs: z.array(tab) }),
    z.object({ kind: z.literal('snapshot'), tab, snapshot }),
    z.object({ kind: z.literal('viewport'), tab, viewport: z.object(size) }),
    z.object({ kind: z.literal('closed'), tabId: z.string() }),
  ])
  const error = z.object({ code: z.string(), message: z.string() })
  return z.union([z.object({ ok: z.literal(true), result }), z.object({ ok: z.literal(false), error })])
}

/**
 * Listing and closing get windowTimeoutMs alone, 10 seconds. Other operations work on a page, so
 * the time to attach to it and their own limit come on top; the broker must wait longer than the
 * operation may take, or a slow success would be reported as a timeout.
 */
function waitFor(operation: BrowserOperation): number {
  if (operation.kind === 'list' || operation.kind === 'close') return windowTimeoutMs
  const { attachMs, maxTimeoutMs } = browserLimits
  return windowTimeoutMs + attachMs + (operation.kind === 'open' ? maxTimeoutMs : operationTimeLimitMs(operation))
}

const failure = (code: BrowserError['code'], message: string) => ({ ok: false, error: { code, message } }) as const

/** Knows which windows show browser tabs, and sends the browser operations of a session to the window with its tabs. */
export function createBrowserHosts(
  events: Pick<BackendEventEmitter, 'emit'>,
  findTaskId: (sessionId: string) => string | null | undefined,
) {
  // Keyed by caller id. Each report replaces the one before as a whole, and one with neither focus
  // nor tabs removes the window.
  const hosts = new Map<string, BrowserHostReport>()
  const broker = createRequestBroker<BrowserCall, PageOperationResult>({
    emit: (requestId, payload) => events.emit('browser-request', { requestId, ...payload }),
    isAnswer,
    timeoutMs: windowTimeoutMs,
  })

  /**
   * The window in which each session's agent did something last. In other windows, the person may look at pages of
   * their own.
   */
  const lastUsed = new Map<string, string>()

  function chooseHost(sessionId: string, tabId: string | null): string | undefined {
    // A window that was never focused counts as 0 and comes last. Equal times keep the order in
    // which the windows first reported.
    const lastFocusedFirst = [...hosts].sort(([, one], [, other]) => (other.focusedAt ?? 0) - (one.focusedAt ?? 0))
    const holding = lastFocusedFirst.filter(([, { tabs }]) => tabs.some((tab) => tab.sessionId === sessionId))
    // From the strongest claim to the weakest: the window with the named tab, the one this session
    // used last, the latest focused with a tab of the session, then the latest focused of all.
    // With tabs of the session in A (focused at 1) and B (focused at 2), an unnamed call goes to
    // B, unless A was used last.
    const chosen =
      holding.find(([, { tabs }]) => tabs.some((tab) => tab.tabId === tabId)) ??
      holding.find(([callerId]) => lastUsed.get(sessionId) === callerId) ??
      holding[0] ??
      lastFocusedFirst[0]
    return chosen?.[0]
  }

  return {
    report(callerId: string | undefined, report: BrowserHostReport): void {
      if (!callerId) return
      if (report.focusedAt === null && report.tabs.length === 0) hosts.delete(callerId)
      else hosts.set(callerId, report)
    },
    answer: (requestId: unknown, answer: unknown, callerId: string | undefined) =>
      broker.answer(requestId, answer, callerId),
    dispose: () => broker.dispose(),

    /** Asks a window to carry out an operation. Never fails. */
    async request(
      sessionId: string,
      tabId: string | null,
      operation: BrowserOperation,
      signal?: AbortSignal,
    ): Promise<PageOperationResult> {
      const callerId = chooseHost(sessionId, tabId)
      if (!callerId) {
        return failure(
          'no-window',
          "No Orvane window with a browser pane is open, so the browser tools cannot be used now. Don't retry: use another way, or tell the user.",
        )
      }
      // Kept to compare by identity after the wait: a different object then means that the window
      // has reported in the meantime, and so is alive.
      const reported = hosts.get(callerId)
      const taskId = findTaskId(sessionId) ?? null
      const timeoutMs = waitFor(operation)
      const answer = await broker.request({ callerId, sessionId, taskId, tabId, operation }, { timeoutMs, signal })
      // Listing touches no page, so it doesn't tie the session to the window. Neither does a
      // failed operation.
      if (answer?.ok && operation.kind !== 'list') lastUsed.set(sessionId, callerId)
      if (answer) return answer
      if (signal?.aborted) return failure('failed', 'The call was cut short, and may have run. Take a snapshot to see.')
      // A window that cannot even list its tabs has crashed, and said no goodbye. One that lives reports again.
      if (operation.kind === 'list' && hosts.get(callerId) === reported) hosts.delete(callerId)
      return failure(
        'timeout',
        'The window that holds the browser did not answer. Call browser_tab_list to see what is left.',
      )
    },
  }
}
