/*
 * Pairs each question to a page with its answer through a nonce, in one map of open requests by
 * page id. An answer, a timeout, a failed send or the page's end closes the entry through
 * `settle`, which resolves the promise.
 */
import { randomUUID } from 'node:crypto'
import { recordOf } from '#common/json/read.ts'
import type { HealthRequest } from '#contract/desktop-channels/host-bridge.ts'

export type PageHealth = 'healthy' | 'unhealthy' | 'replaced'

/** Asks pages whether they still reach their back end; one question per page at a time. */
export interface PageRedials {
  request(pageId: number, send: (request: HealthRequest) => void): Promise<PageHealth>
  acknowledge(pageId: number, payload: unknown): void
  replaced(pageId: number): void
  forget(pageId: number): void
}

export function pageRedials({
  timeoutMs = 5_000,
  budgetMs = 4_000,
  newNonce = randomUUID,
}: { timeoutMs?: number; budgetMs?: number; newNonce?: () => string } = {}): PageRedials {
  const open = new Map<number, { nonce: string; timer: NodeJS.Timeout; resolve: (health: PageHealth) => void }>()
  const settle = (pageId: number, health: PageHealth) => {
    const request = open.get(pageId)
    open.delete(pageId)
    clearTimeout(request?.timer)
    request?.resolve(health)
  }

  return {
    request(pageId, send) {
      // An older question ends here and its timer with it; that timer knows only the page id and
      // would otherwise settle the new request.
      settle(pageId, 'unhealthy')
      const { promise, resolve } = Promise.withResolvers<PageHealth>()
      const nonce = newNonce()
      open.set(pageId, { nonce, resolve, timer: setTimeout(settle, timeoutMs, pageId, 'unhealthy') })
      try {
        send({ nonce, budgetMs })
      } catch {
        settle(pageId, 'unhealthy')
      }
      return promise
    },
    acknowledge(pageId, payload) {
      const { nonce, healthy } = recordOf(payload) ?? {}
      // A late answer to an earlier question has another nonce and is ignored. Anything but a
      // literal `true` counts as unhealthy.
      if (nonce === open.get(pageId)?.nonce) settle(pageId, healthy === true ? 'healthy' : 'unhealthy')
    },
    replaced: (pageId) => settle(pageId, 'replaced'),
    forget: (pageId) => settle(pageId, 'unhealthy'),
  }
}
