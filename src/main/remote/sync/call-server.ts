import { parseJson } from '#common/json/read.ts'
import { CodedError, readErrorAnswer } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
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

const answerLimitMs = 30_000

/** The answer to a request of the contract. A refusal keeps its code, and a server that can't be reached has one too. */
export async function askServer(
  binding: Pick<RemoteBinding, 'baseUrl' | 'token'>,
  name: string,
  args: readonly unknown[],
) {
  const { ok, status, body } = await callServer(binding, name, args, answerLimitMs)
    .then(async (response) => ({ ok: response.ok, status: response.status, body: await response.text() }))
    .catch((err: unknown) => {
      throw new CodedError('transport', errorMessage(err), { cause: err })
    })
  if (!ok) throw readErrorAnswer(status, body)
  return parseJson(body)
}
