import type { TerminalChannelService, TerminalViewOwner } from '#contract/desktop-channels/terminal-traffic.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { TerminalActionReceipt } from '#common/terminal/actions.ts'
import {
  isTerminalAttachRequest,
  type TerminalAttachRequest,
  type TerminalAttachResult,
  type TerminalViewRef,
} from '#common/terminal/views.ts'
import { OrbiterPtySession } from '../hosted/orbiter-pty-session.ts'
import type { ServeOptions } from '../views/protocol-state.ts'
import type { LiveTerminal } from './live-terminal.ts'
import type { LiveTerminals, OutputReceivers } from './live-terminals.ts'

/** An attach that is ready to be served, with the screen that was read for it. */
export interface ViewAdmission {
  serve(options?: ServeOptions): TerminalAttachResult
}

type AdmittedView = Parameters<TerminalChannelService<ViewAdmission>['attachView']>[0]
type OutputSink = (type: string, data: unknown) => boolean

/** How much output a view gets at first, when it can fetch the rest later. */
const replayTailBytes = 262_144
/**
 * How long a page waits for a receipt. Then it is told that the action is on its way, and asks again, because other
 * terminals of the page wait meanwhile.
 */
const maxReceiptWaitMs = 2000

/** Sends each connection the output of the terminals that it shows. */
export function createOutputSinks() {
  const sinks = new Map<string, OutputSink>()
  /** The connections that show each terminal. */
  const viewers = new Map<string, Set<string>>()
  let isWanted: (connectionId: string, terminalId: string) => boolean = () => true

  const receivers: OutputReceivers = {
    deliver(frame) {
      for (const connectionId of viewers.get(frame.terminalId) ?? []) {
        if (isWanted(connectionId, frame.terminalId)) sinks.get(connectionId)?.('terminal-output-v2', frame)
      }
    },
    released(connectionId, terminalId) {
      const connections = viewers.get(terminalId)
      connections?.delete(connectionId)
      if (connections?.size === 0) viewers.delete(terminalId)
    },
  }
  return {
    receivers,
    filter: (test: typeof isWanted) => void (isWanted = test),
    add(connectionId: string, terminalId: string, sink?: OutputSink) {
      if (sink) sinks.set(connectionId, sink)
      viewers.set(terminalId, (viewers.get(terminalId) ?? new Set()).add(connectionId))
    },
    remove(connectionId: string) {
      sinks.delete(connectionId)
      for (const terminalId of viewers.keys()) receivers.released(connectionId, terminalId)
    },
  }
}

export interface ViewChannel extends TerminalChannelService<ViewAdmission> {
  /**
   * Attaches a view for a page that asks by a plain request. The output comes over a connection on which a view was
   * attached before.
   */
  attachViewOnRequest(
    terminalId: string,
    request: TerminalAttachRequest,
    owner: TerminalViewOwner,
  ): Promise<TerminalAttachResult>
  claimGeometry(
    view: TerminalViewRef,
    size: { cols: number; rows: number; ifVacant?: boolean },
    owner: TerminalViewOwner,
  ): Promise<TerminalActionReceipt>
}

export function createViewChannel({
  live,
  sinks,
  logger,
}: {
  live: LiveTerminals
  sinks: ReturnType<typeof createOutputSinks>
  logger: ScopedLogger
}): ViewChannel {
  const { protocol } = live

  /** Whether to read the screen from the terminal's host, because the kept output would draw it worse. */
  function needsScreen(
    terminal: LiveTerminal | undefined,
    request: TerminalAttachRequest,
  ): terminal is OrbiterPtySession {
    if (!(terminal instanceof OrbiterPtySession) || terminal.exited || !terminal.screenReadable) return false
    if (!protocol.hasReplay(terminal.id) || protocol.isCurrent(terminal.id, request)) return false
    return protocol.attachResizes(terminal.id, request) || !live.isAsPrinted(terminal)
  }

  function serveView({ terminalId, request, owner, admission }: AdmittedView, sink?: OutputSink): TerminalAttachResult {
    const handshake = admission ?? protocol.openAttachView(terminalId, request, owner)
    const attachment = handshake.serve(request.acceptsTail ? { replayTailBytes } : {})
    sinks.add(owner.connectionId, terminalId, sink)
    return attachment
  }

  const channel: ViewChannel = {
    isAttachRequest: isTerminalAttachRequest,

    openViewAttach(terminalId, request, owner, admit) {
      const terminal = live.find(terminalId)
      if (!needsScreen(terminal, request)) return admit()
      // Once the size is claimed, the terminal may have it already.
      const resizes = protocol.attachResizes(terminalId, request)
      const handshake = protocol.openAttachView(terminalId, request, owner)
      const onRingReset = () => terminal.startRepaintNudge()
      const read = terminal.readScreen(resizes).catch(() => undefined)
      void read.then((answer) => {
        let isServed = false
        try {
          admit({
            serve(options) {
              isServed = true
              const screen = answer && 'screen' in answer ? { screen: answer.screen } : {}
              return handshake.serve({ ...options, ...screen, onRingReset })
            },
          })
        } catch (err) {
          logger.warn('terminal view admission failed', { err, terminalId })
        }
        if (!isServed) handshake.abandon()
      })
    },

    attachView: (view, sink, attached) => attached(serveView(view, sink)),

    attachViewOnRequest: (terminalId, request, owner) =>
      new Promise((resolve, reject) => {
        channel.openViewAttach(terminalId, request, owner, (admission) => {
          try {
            resolve(serveView({ terminalId, request, owner, ...(admission && { admission }) }))
          } catch (err) {
            reject(err as Error)
          }
        })
      }),

    applyAction: (action, owner) => awaitReceipt((settle) => protocol.applyAction(action, owner, settle)),
    claimGeometry: (view, size, owner) => awaitReceipt((settle) => protocol.claimGeometry(view, size, owner, settle)),

    setWindowHidden: (connectionId, hidden) => protocol.setWindowHidden(connectionId, hidden),

    releaseConnection(connectionId) {
      sinks.remove(connectionId)
      for (const { id } of live.all()) live.detachPlainView(id, connectionId)
      protocol.releaseConnection(connectionId)
    },
  }

  return channel
}

/** Waits for the final receipt, unless the Orbiter takes too long. */
function awaitReceipt(
  start: (settle: (receipt: TerminalActionReceipt) => void) => TerminalActionReceipt,
): Promise<TerminalActionReceipt> {
  const { promise, resolve } = Promise.withResolvers<TerminalActionReceipt>()
  const receipt = start(resolve)
  if (receipt.status !== 'pending') return Promise.resolve(receipt)
  const timer = setTimeout(() => resolve(receipt), maxReceiptWaitMs)
  timer.unref()
  return promise.finally(() => clearTimeout(timer))
}
