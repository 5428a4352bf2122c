import { getHostBridge } from '../host-bridge.ts'
import type { BackendClient } from './backend-client.ts'
import { createDesktopClient, findDesktopLink } from './desktop-client.ts'
import { createHttpTransport } from './http-transport.ts'
import { isServedPage, readSessionToken, takeAddressToken } from './session-token.ts'

/** Chooses the page's road to the back end, once. */
export async function selectBackendTransport(): Promise<BackendClient> {
  const token = await takeAddressToken()
  if (token) return createHttpTransport({ token })
  const link = findDesktopLink()
  if (!link || (isServedPage() && readSessionToken() !== undefined)) return createHttpTransport()
  return createDesktopClient(link)
}

type Mutable<Group> = { -readonly [Method in keyof Group]: Group[Method] }

/** The kind of connection over which this window shows another machine. */
const readConnectionTransport = () => getHostBridge()?.remote?.connection?.type

/** Lets each call that starts something in a terminal say how this window is connected. Changes the client itself. */
export function stampStartCalls<Client extends Pick<BackendClient, 'agent' | 'app' | 'terminal'>>(
  client: Client,
): Client {
  const stamp =
    <Request, Answer>(call: (request: Request) => Promise<Answer>) =>
    async (request: Request) =>
      call({ ...request, connectionTransport: readConnectionTransport() })

  const agent: Mutable<BackendClient['agent']> = client.agent
  const app: Mutable<BackendClient['app']> = client.app
  const terminal: Mutable<BackendClient['terminal']> = client.terminal
  agent.startSession = stamp(agent.startSession)
  app.runRepoCommand = stamp(app.runRepoCommand)
  app.launchTask = stamp(app.launchTask)
  app.expandTask = stamp(app.expandTask)
  terminal.start = stamp(terminal.start)
  return client
}
