import { once } from '#common/collections/once.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'

/**
 * Makes a function that opens a `fetch` through the person's proxy. The HTTP client is large, and is loaded only when
 * the fetch is opened. A request's limit includes the reading of its answer.
 */
export const createFetchOpener = (env: NodeJS.ProcessEnv, timeoutMs: number): (() => Promise<Fetch>) =>
  once(async () => {
    const { createHttpClient } = await import('./http-client.ts')
    return createHttpClient({ env, timeoutMs }).fetch
  })
