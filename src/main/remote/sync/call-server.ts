import { buildRequestCall, requestHeaders } from '#contract/requests/http.ts'
import { requestMethods } from '#contract/requests/calls.ts'
import type { RequestMethodSpec } from '#contract/requests/method.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'

const entries = new Map<string, RequestMethodSpec>(requestMethods.map(({ name, entry }) => [name, entry]))

/** Sends a request of the contract to the server of another machine. */
export function callServer(
  { baseUrl, token }: Pick<RemoteBinding, 'baseUrl' | 'token'>,
  name: string,
  args: readonly unknown[],
  limitMs: number,
): Promise<Response> {
  const call = buildRequestCall(entries.get(name)!, args)
  return fetch(baseUrl + call.path, {
    method: call.method,
    headers: requestHeaders(call, token),
    ...(call.body !== undefined && { body: call.body }),
    signal: AbortSignal.timeout(limitMs),
  })
}
