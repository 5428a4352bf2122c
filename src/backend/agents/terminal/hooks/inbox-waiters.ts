/*
 * Parks hook replies by session and answers one when there is something to read or a prompt to
 * enter. A reply is used up by its answer, so a session must call `wait` again before it can be
 * reached again. A sent prompt stays open until `noteReceipt` settles it by session and prompt id.
 */
import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#common/json/read.ts'
import type { HookReply } from './hook-router.ts'
import type { TerminalHooks } from './terminal-hooks.ts'

/** `hook`: a command that wakes its agent by ending. `extension`: code inside the program, which enters prompts. */
export type WaiterKind = 'hook' | 'extension'

type InboxRoutes = Pick<
  TerminalHooks,
  'inboxWakeArmed' | 'releaseInboxWake' | 'endInboxWake' | 'takesInboxPrompts' | 'sendInboxPrompt'
>

const receiptTimeoutMs = 10_000

/** What waits inside agents' terminals for word from Orvane: one waiter of each kind per session. */
export function createInboxWaiters() {
  const waiters = { hook: new Map<string, HookReply>(), extension: new Map<string, HookReply>() }
  const receipts = new Map<string, (entered: boolean) => void>()
  const receiptKey = (sessionId: string, promptId: unknown) => `${sessionId}/${String(promptId)}`

  // Answers and forgets the waiter in one step. The result tells whether there was one; without a
  // body the reply ends empty.
  function release(via: WaiterKind, sessionId: string, body?: JsonRecord): boolean {
    waiters[via].get(sessionId)?.send(body)
    return waiters[via].delete(sessionId)
  }

  const routes: InboxRoutes = {
    inboxWakeArmed: (sessionId) => waiters.hook.has(sessionId),
    takesInboxPrompts: (sessionId) => waiters.extension.has(sessionId),
    async releaseInboxWake(sessionId, { count }) {
      const text = `${count} unread ${count === 1 ? 'item' : 'items'}. Read your Orvane inbox now.`
      if (!release('hook', sessionId, { text })) return { released: false, reason: 'not-armed' }
      return { released: true, waiter: randomUUID(), via: 'hook' }
    },
    endInboxWake(sessionId) {
      release('hook', sessionId)
      release('extension', sessionId)
    },
    async sendInboxPrompt(sessionId, prompt) {
      if (!release('extension', sessionId, { ...prompt })) return 'not-sent'
      // Nothing is awaited between the release and `receipts.set`, so a receipt cannot come in
      // before its resolver is there.
      const { promise, resolve } = Promise.withResolvers<'entered' | 'dropped' | 'unknown'>()
      const key = receiptKey(sessionId, prompt.id)
      // Without a receipt the outcome is `unknown` after ten seconds, since the prompt may have
      // been entered all the same.
      const timer = setTimeout(resolve, receiptTimeoutMs, 'unknown').unref()
      receipts.set(key, (entered) => resolve(entered ? 'entered' : 'dropped'))
      return promise.finally(() => {
        clearTimeout(timer)
        receipts.delete(key)
      })
    },
  }

  return {
    routes,
    /** Keeps a new waiter. The one before it ends without a word. */
    wait(via: WaiterKind, sessionId: string, reply: HookReply): void {
      // This must come before the new reply is set, or the new one would be ended instead.
      release(via, sessionId)
      waiters[via].set(sessionId, reply)
      reply.hold(() => {
        // The callback of a replaced reply may run late, and must not remove its successor.
        if (waiters[via].get(sessionId) === reply) waiters[via].delete(sessionId)
      })
    },
    noteReceipt: (sessionId: string, promptId: unknown, entered: boolean) =>
      receipts.get(receiptKey(sessionId, promptId))?.(entered),
  }
}
