import type { Fetch } from './timeout-controller.ts'

export interface FetchObserver {
  sent(authorization: string | undefined): void
  /** Called with each answer, but not for a request that failed. */
  observe(address: string, authorization: string | undefined, status: number, headers: Headers): void
}

/** Tells an observer of every request and answer. Whatever the observer does, the caller gets what `fetch` gives. */
export const observeFetch =
  (fetch: Fetch, observer: FetchObserver): Fetch =>
  async (input, init) => {
    const headers = init?.headers ?? (input instanceof Request ? input.headers : undefined)
    const authorization = new Headers(headers).get('authorization')?.trim() || undefined
    const address = input instanceof Request ? input.url : String(input)
    ignoreFailure(() => observer.sent(authorization))
    const response = await fetch(input, init)
    ignoreFailure(() => observer.observe(address, authorization, response.status, response.headers))
    return response
  }

const ignoreFailure = (tell: () => void) => void Promise.try(tell).catch(() => {})
