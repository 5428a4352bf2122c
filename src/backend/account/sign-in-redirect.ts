import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { errorMessage } from '#common/text/error-message.ts'

const waitMs = 15 * 60_000
const path = '/signed-in'

export interface SignInRedirect {
  uri: string
  close(): void
}

/** Receives the code with which the account service sends the browser back. Listens until a code was accepted. */
export async function listenForSignInRedirect(
  exchange: (code: string, state: string) => Promise<unknown>,
): Promise<SignInRedirect> {
  const server = createServer((request, response) => {
    const answer = (status: number, text: string) =>
      response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', connection: 'close' }).end(text)
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    const [code, state] = [url?.searchParams.get('code'), url?.searchParams.get('state')]
    // Any page of the browser can call this address; only the service knows the state.
    if (url?.pathname !== path || !code || !state) return answer(400, 'This is no answer to a sign-in of Orvane.')
    return exchange(code, state).then(
      () => {
        answer(200, 'You are signed in. You can close this page and go back to Orvane.')
        close()
      },
      (err: unknown) => answer(400, errorMessage(err)),
    )
  })
  const timer = setTimeout(close, waitMs).unref()
  function close() {
    clearTimeout(timer)
    server.close()
  }
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  return { uri: `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, close }
}
