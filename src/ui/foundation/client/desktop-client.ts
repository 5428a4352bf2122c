import { rejectOnAbort } from '#common/async/cancellation.ts'
import { isRecord } from '#common/json/read.ts'
import { decodeErrorText } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { terminalEventChannel } from '#contract/desktop-channels/terminal-ipc.ts'
import { eventNames, isEventName } from '#contract/events.ts'
import { createRequestClient, type RequestMethod } from '#contract/requests/calls.ts'
import { takeCallersSignal } from './abort-signal.ts'
import type { BackendClient } from './backend-client.ts'
import { createEventHub } from './event-hub.ts'
import { createPageLanes } from './page-lanes.ts'
import { notingRemoteWork } from './remote-work.ts'
import { createTerminalTraffic } from './terminal-traffic.ts'

/** The channels of the application's main process, as its bridge offers them to the page under `__ipc`. */
export interface DesktopLink {
  /** Rejects with the message of the error that the handler threw. */
  invoke(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}

/** Missing in a browser, and where a window shows another machine's page. */
export const findDesktopLink = (): DesktopLink | undefined => (globalThis as { __ipc?: DesktopLink }).__ipc

/** The road of a desktop window's own pages: the back end lives in the application that shows them. */
export function createDesktopClient(link: DesktopLink): BackendClient {
  const { events, emit } = createEventHub()
  const lanes = createPageLanes('desktop')

  const send = async ({ name, entry }: RequestMethod, args: unknown[]) => {
    const signal = takeCallersSignal()
    const call = () =>
      rejectOnAbort(link.invoke(name, ...args), signal).catch((err: unknown) => {
        signal?.throwIfAborted()
        throw decodeErrorText(errorMessage(err))
      })
    return lanes.run(entry.lane, call, signal)
  }
  const requests = createRequestClient('ipc', notingRemoteWork(send))

  const terminals = createTerminalTraffic({
    attach: (message) => link.send('terminal.attachView', message),
    act: (action) => link.send('terminal:action', action),
    closeView: (view) => requests.terminal.closeView(view),
  })
  /** Terminals send this page their output on a channel of its own, once it has asked for it. */
  let terminalChannel: Promise<unknown> | undefined

  document.addEventListener('visibilitychange', () => link.send('terminal:window-hidden', document.hidden))

  for (const name of eventNames) link.on(name, (payload) => emit(name, payload as never))
  link.on(terminalEventChannel, (message) => {
    if (!isRecord(message) || typeof message.type !== 'string') return
    const { type, data } = message
    if (isEventName(type)) emit(type, data as never)
    else if (type === 'terminal.action.acks') terminals.acknowledged(data)
    else terminals.receive(type, data)
  })

  return {
    ...requests,
    events,
    getCallerId: async () => String(await link.invoke('backend:caller-id')),
    // Every frame comes to every window, and none is ever lost on the way.
    sessionStreams: { acquire: () => () => {}, onCursor: () => () => {} },
    async attachTerminalView(terminalId, request, context) {
      await (terminalChannel ??= link.invoke('terminal:open'))
      return terminals.attachTerminalView(terminalId, request, context)
    },
    sendTerminalAction: terminals.sendTerminalAction,
    onTerminalOutputWithheld: terminals.onTerminalOutputWithheld,
    onTerminalConnectionState: () => () => {},
    onTerminalOutput: (terminalId, listener) =>
      events.onTerminalOutput((payload) => {
        if (isRecord(payload) && payload.terminalId === terminalId) listener(payload)
      }),
  }
}
