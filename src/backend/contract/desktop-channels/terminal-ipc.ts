import { recordOf } from '#common/json/read.ts'
import {
  isTerminalActionRequest,
  type TerminalActionReceipt,
  type TerminalActionRequest,
} from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import { createAckBatcher } from './ack-batcher.ts'
import { ChannelRefusedError } from './channel-table.ts'
import { isRemotePage, registerInvokeHandler, timeInvoke, type InvokeOptions } from './invoke-handler.ts'
import type { ChannelPage } from './shell-channels.ts'
import { measureFrame, noticeKindOf, type FrameCounter } from './terminal-frames.ts'
import { userMessageOf } from './user-message.ts'

/** Carries `{ type, data }` to a page that has opened its terminal channel. */
export const terminalEventChannel = 'terminal:event'

/** What the terminal channel of desktop windows uses of the terminal service. */
export interface TerminalChannelService<Admission = unknown> {
  isAttachRequest(value: unknown): value is TerminalAttachRequest
  /**
   * Calls `ready` when the view may be bound, at once or later; what it brings then belongs to the binding. Throws when
   * the terminal or the request can't be served.
   */
  openViewAttach(
    terminalId: string,
    request: TerminalAttachRequest,
    owner: TerminalViewOwner,
    ready: (admission?: Admission) => void,
  ): void
  /** Binds the view, and sends the terminal's output to `sink` from then on. */
  attachView(
    view: { terminalId: string; request: TerminalAttachRequest; owner: TerminalViewOwner; admission?: Admission },
    sink: (type: string, data: unknown) => boolean,
    attached: (attachment: TerminalAttachResult) => void,
  ): void
  applyAction(action: TerminalActionRequest): Promise<TerminalActionReceipt>
  /** The page that held views under this connection has gone. */
  releaseConnection(connectionId: string): void
}

export interface TerminalViewOwner {
  connectionId: string
  /** Who is calling: the person at this computer. */
  principal: 'desktop'
}

export interface TerminalIpc<Page extends ChannelPage> {
  /** Sends an event to a window; false when it has gone. */
  send(page: Page, type: string, data: unknown): boolean
  dispose(): void
}

interface WindowState {
  /** Names the document that opened the channel; undefined until one did. */
  generation?: number
  /** Settles when all actions that the window has sent are done. */
  actions: Promise<void>
}

const maxRequestIdLength = 128

/**
 * The terminal part of the desktop channels: carries terminal events to windows, attaches their views and applies what
 * is typed into them, each window's actions one at a time and in the order in which they came.
 */
export function createTerminalIpc<Page extends ChannelPage, Admission = unknown>({
  terminals,
  invoke,
  frameCounterOf,
}: {
  terminals: TerminalChannelService<Admission>
  invoke: InvokeOptions<Page>
  frameCounterOf?: (pageId: number) => FrameCounter | undefined
}): TerminalIpc<Page> {
  const windows = new Map<Page, WindowState>()
  let lastGeneration = 0

  const acks = createAckBatcher<Page>({
    send(page, ranges, answer) {
      if (ranges.length > 0) send(page, 'terminal.action.acks', ranges)
      if (answer) send(page, 'terminal.action.answer', answer)
    },
  })

  const ownerOf = (page: Page): TerminalViewOwner => ({ connectionId: `window:${page.id}`, principal: 'desktop' })

  function stateOf(page: Page): WindowState {
    const known = windows.get(page)
    if (known) return known
    const state = { actions: Promise.resolve() }
    windows.set(page, state)
    page.on('destroyed', () => release(page))
    return state
  }

  function release(page: Page) {
    windows.delete(page)
    acks.drop(page)
    terminals.releaseConnection(ownerOf(page).connectionId)
  }

  function send(page: Page, type: string, data: unknown): boolean {
    if (page.destroyed) return false
    if (windows.get(page)?.generation === undefined) page.send(type, data)
    else page.send(terminalEventChannel, { type, data })
    const counter = frameCounterOf?.(page.id)
    if (counter) {
      counter.frameSent(...measureFrame(type, data))
      const kind = noticeKindOf(type, data)
      if (kind !== undefined) counter.noticeSent(kind)
    }
    return true
  }

  /** A document opens its channel before it attaches views. The views of the one before it have gone with it. */
  function open(page: Page): number {
    const state = stateOf(page)
    if (state.generation !== undefined) terminals.releaseConnection(ownerOf(page).connectionId)
    return (state.generation = ++lastGeneration)
  }

  function attachView(page: Page, payload: unknown) {
    const { requestId, terminalId, request } = recordOf(payload) ?? {}
    if (typeof requestId !== 'string' || requestId.length > maxRequestIdLength || page.destroyed) return
    invoke.onInvoke?.(page.id)
    const { generation } = stateOf(page)
    const answer = (outcome: { attachment: TerminalAttachResult } | { error: string }) =>
      send(page, 'terminal.attachView.result', { requestId, generation, ...outcome })

    /** Answers a failure, and lets go of what a page held that went away meanwhile. */
    const attempt = (action: () => void) => {
      try {
        action()
      } catch (err) {
        answer({ error: messageOf(err) || 'Terminal view binding failed.' })
      }
      if (page.destroyed) release(page)
    }

    attempt(() => {
      if (isRemotePage(invoke, page)) throw new ChannelRefusedError('terminal.attachView')
      if (typeof terminalId !== 'string' || !terminals.isAttachRequest(request)) {
        throw new Error('Malformed terminal view request.')
      }
      const owner = ownerOf(page)
      terminals.openViewAttach(terminalId, request, owner, (admission) => {
        // The document that asked may have gone while the terminal's screen was read.
        if (admission !== undefined && (page.destroyed || windows.get(page)?.generation !== generation)) return
        const reportTime = timeInvoke(invoke, 'terminal.attachView', page.id, 2)
        attempt(() =>
          terminals.attachView(
            { terminalId, request, owner, admission },
            (type, data) => send(page, type, data),
            (attachment) => answer({ attachment }),
          ),
        )
        reportTime()
      })
    })
  }

  function applyAction(page: Page, action: unknown) {
    if (page.destroyed || isRemotePage(invoke, page) || !isTerminalActionRequest(action)) return
    const state = stateOf(page)
    state.actions = state.actions.then(() => applyInTurn(page, action))
  }

  async function applyInTurn(page: Page, action: TerminalActionRequest) {
    const { producerId, seq } = action
    try {
      const receipt = await terminals.applyAction(action)
      if (receipt.status === 'applied' && !receipt.code) acks.applied(page, producerId, seq)
      else acks.answer(page, { producerId, seq, receipt })
    } catch (err) {
      acks.answer(page, { producerId, seq, error: err instanceof Error ? messageOf(err) : 'Terminal action failed.' })
    }
  }

  const removals = [
    registerInvokeHandler(invoke, 'terminal:open', open),
    invoke.channels.on('terminal.attachView', attachView),
    invoke.channels.on('terminal:action', applyAction),
  ]

  return {
    send,
    dispose() {
      for (const remove of removals) remove()
      acks.dispose()
    },
  }
}

const messageOf = (err: unknown): string => userMessageOf(err) ?? (err instanceof Error ? err.message : '')
