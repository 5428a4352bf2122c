/*
 * Serves the terminal traffic of pages that are connected over a socket. `hear` takes each
 * incoming message and, by its type, applies an action, answers a request, notes whether the
 * window is hidden, or attaches a view. Attached views send their replies and output back through
 * `send`, which also counts refusals and shortened replays on the socket. Both `hear` and
 * `release` name the page by the owner derived from its client id and session, so what a page
 * attached under that owner can be let go in one call.
 */
import { recordOf } from '#common/json/read.ts'
import { encodeErrorText } from '#common/server/coded-error.ts'
import { viewOperations } from '#common/server/socket.ts'
import type { AckBatcher } from '#contract/desktop-channels/ack-batcher.ts'
import {
  attachTerminalView,
  createActionTurns,
  type TerminalChannelService,
} from '#contract/desktop-channels/terminal-traffic.ts'
import { handleRequest, requestMethods, type RequestHandlers } from '#contract/requests/calls.ts'
import { connectionOf, contextOf } from '../http/caller.ts'
import { runInRequestContext } from '../request-context.ts'
import { FanOutFrame } from './fan-out-frame.ts'
import type { PageSocket } from './page-socket.ts'

export interface SocketTerminalsOptions {
  terminals: TerminalChannelService
  handlers: RequestHandlers
  acks: AckBatcher<PageSocket>
  connectedSessionIds: () => ReadonlySet<string>
}

/** Handles what served pages do with terminals over their socket: attach views, type, and ask about views. */
export interface SocketTerminals {
  hear(socket: PageSocket, type: string, data: Record<string, unknown>): void
  /** To be called when the last socket of a page has closed. */
  release(socket: PageSocket): void
}

const terminalMethods = requestMethods.filter(({ group }) => group === 'terminal')

export function createSocketTerminals(options: SocketTerminalsOptions): SocketTerminals {
  const { terminals, handlers, acks, connectedSessionIds } = options
  const ownerOf = ({ connection: { clientId, session } }: PageSocket) => connectionOf(clientId, session.sessionId)
  const turns = createActionTurns(terminals, acks, ownerOf)

  /** Sends a message. Output may be left out, because the view can attach again; everything else must arrive. */
  function send(socket: PageSocket, type: string, data: unknown): boolean {
    // `data` can be of any shape, so fields are read through `recordOf`, and a message that isn't
    // a record simply counts nothing.
    const { attachment, error, terminalId } = recordOf(data) ?? {}
    if (type === 'terminal.attachView.result' && error !== undefined) socket.counters.attachRefused++
    if (recordOf(recordOf(attachment)?.replay)?.tail) socket.counters.tailSnapshots++
    const isOutput = type === 'terminal-output-v2' || type === 'terminal-output'
    // Naming the terminal is what marks a message as output that `deliver` may leave out; without
    // it, the message has to arrive.
    return socket.deliver(new FanOutFrame(type, data), isOutput ? { terminalId: String(terminalId) } : undefined)
  }

  async function answerRequest(socket: PageSocket, { requestId, op, args }: Record<string, unknown>) {
    // Without an id the page couldn't match an answer to its request, so none is sent.
    if (typeof requestId !== 'string') return
    const answer = (outcome: { result: unknown } | { error: string }) =>
      socket.tell('view.request.result', { requestId, ...outcome })
    const { session, clientId } = socket.connection
    try {
      const operation = viewOperations.find((name) => name === op)
      // An unknown `op` leaves `operation` undefined, which matches no method and ends in the
      // error below. A page can thus reach just those methods that are both view operations and in
      // the terminal group.
      const method = terminalMethods.find((each) => each.method === operation)
      if (!method || !Array.isArray(args)) throw new Error('Malformed terminal view request.')
      const context = contextOf(session, clientId, connectedSessionIds)
      answer({ result: await runInRequestContext(context, () => handleRequest(handlers, method, args)) })
    } catch (err) {
      answer({ error: encodeErrorText(err) })
    }
  }

  return {
    hear(socket, type, data) {
      if (type === 'terminal.action') turns.apply(socket, data.action)
      if (type === 'view.request') void answerRequest(socket, data)
      if (type === 'window.hidden') terminals.setWindowHidden(ownerOf(socket).connectionId, data.hidden === true)
      if (type !== 'terminal.attachView') return
      const page = {
        owner: ownerOf(socket),
        generation: socket.connection.deliveryGeneration,
        // Asked anew at each call, so a view can notice that its socket has closed since it
        // attached.
        isCurrent: () => socket.isOpen,
        send: (name: string, content: unknown) => send(socket, name, content),
      }
      attachTerminalView(terminals, page, data)
    },
    release: (socket) => terminals.releaseConnection(ownerOf(socket).connectionId),
  }
}
