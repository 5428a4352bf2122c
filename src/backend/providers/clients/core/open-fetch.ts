import { once } from '#common/collections/once.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'

/**
 * A fetch that follows the person's proxy, for a program that may never need one: the HTTP client is large, and is loaded when
 * it does. A request's limit includes the reading of its answer.
 */
export const createFetchOpener = (env: NodeJS.ProcessEnv, timeoutMs: number): (() => Promise<Fetch>) =>
  once(async () => {
    const { createHttpClient } = await import('./http-client.ts')
    return createHttpClient({ env, timeoutMs }).fetch
  })
