import type { ConnectOverCDPTransport } from 'playwright-core'
import { errorMessage } from '#common/text/error-message.ts'
import type { GuestDebugger, GuestPage } from '#platform/guest-browser.ts'
import { BrowserOperationError } from './errors.ts'

interface Command {
  id: number
  method: string
  params?: object
  sessionId?: string
}

/** What the automation library takes for a whole browser, whose only page is the tab. */
export interface Relay {
  transport: ConnectOverCDPTransport
  debugger: GuestDebugger
}

const pageSessionId = 'tab'

/** `onEnded`: the debugger has detached, for whatever reason. */
export async function openRelay(tab: GuestPage, onEnded: () => void): Promise<Relay> {
  /** Passes each message on in a turn of its own, so that the library is done with one before it gets the next. */
  const deliver = (message: object) => void setImmediate(() => transport.onmessage?.(message))
  const transport: ConnectOverCDPTransport = {
    send(message) {
      const { id, method, params, sessionId } = message as Command
      const child = sessionId === pageSessionId ? undefined : sessionId
      const answer = sessionId ? tabDebugger.send(method, params, child) : answerAsBrowser(method)
      answer.then(
        (result) => deliver({ id, sessionId, result }),
        (err: unknown) => deliver({ id, sessionId, error: { message: errorMessage(err) } }),
      )
    },
    close: () => tabDebugger.detach(),
  }

  const tabDebugger = await tab
    .attachDebugger({
      // An answer comes through a promise, one microtask late. Events wait as long, or they would overtake it.
      onMessage: (method, params, sessionId = pageSessionId) =>
        queueMicrotask(() => deliver({ method, params, sessionId })),
      onDetach() {
        transport.onclose?.()
        onEnded()
      },
    })
    .catch(() => {
      throw new BrowserOperationError(
        'not-attached',
        'The tab cannot be driven now: something else is debugging it. Retry once; if it fails again, open a new tab.',
      )
    })

  let target: Promise<object> | undefined
  async function readTarget(): Promise<object> {
    const { targetInfo } = await tabDebugger.send<{ targetInfo?: { targetId?: string } }>('Target.getTargetInfo')
    if (!targetInfo?.targetId) throw new BrowserOperationError('failed', 'The guest reported no target id.')
    // The library would wait for an opener that it is never shown.
    return { ...targetInfo, openerId: undefined }
  }

  async function answerAsBrowser(method: string): Promise<unknown> {
    switch (method) {
      case 'Browser.getVersion': {
        const { userAgent } = tab
        return { protocolVersion: '1.3', product: /Chrome\/[\d.]+/.exec(userAgent)?.[0] ?? 'Chrome', userAgent }
      }
      case 'Target.setAutoAttach': {
        const attached = {
          sessionId: pageSessionId,
          targetInfo: await (target ??= readTarget()),
          waitingForDebugger: false,
        }
        deliver({ method: 'Target.attachedToTarget', params: attached })
        return {}
      }
      case 'Target.getTargetInfo':
        return { targetInfo: await (target ??= readTarget()) }
      default:
        // The browser holds other sessions' tabs too, so nothing is done to it as a whole.
        return {}
    }
  }

  return { transport, debugger: tabDebugger }
}
