import { isRecord, recordOf } from '#common/json/read.ts'
import type { TerminalOutputFrame } from '#common/terminal/views.ts'
import { EventCatalog, isEventName } from '../events.ts'
import { createAckBatcher } from './ack-batcher.ts'
import { ChannelRefusedError } from './channel-table.ts'
import { isRemotePage, registerInvokeHandler, slowInvokeMs, type InvokeOptions } from './invoke-handler.ts'
import { createOutputCoalescer } from './output-coalescer.ts'
import type { ChannelPage } from './shell-channels.ts'
import { measureFrame, noticeKindOf, type FrameCounter } from './terminal-frames.ts'
import {
  attachTerminalView,
  createActionTurns,
  type TerminalChannelService,
  type TerminalViewOwner,
} from './terminal-traffic.ts'

/** Carries `{ type, data }` to a page that has opened its terminal channel. */
export const terminalEventChannel = 'terminal:event'

export interface TerminalIpc<Page extends ChannelPage> {
  /** Sends an event to a window. Answers false when the window has gone. */
  send(page: Page, type: string, data: unknown): boolean
  dispose(): void
}

const sequencedOutput = 'terminal-output-v2'
/**
 * The most unread output of a page. Beyond it, the page gets no further output, since a program can print gigabytes
 * while a page stands still.
 */
const maxUnreadUnits = 2 * 1024 * 1024
type TypedFrame = TerminalOutputFrame & { type: string }

const isFrame = (value: unknown): value is TerminalOutputFrame =>
  isRecord(value) && typeof value.terminalId === 'string' && typeof value.data === 'string'

/**
 * Joins two frames, unless there is a gap between them. The gap must stay visible, so that the page fetches what is
 * missing.
 */
function joinFrames(queued: TypedFrame, next: TypedFrame): boolean {
  const isNext = queued.incarnation === next.incarnation && queued.epoch === next.epoch
  if (!isNext || next.fromSeq !== queued.throughSeq + 1) return false
  queued.data += next.data
  queued.throughSeq = next.throughSeq
  return true
}

const isOrderedAfterOutput = (type: string) => isEventName(type) && EventCatalog[type].orderedAfterTerminalOutput

interface WindowState {
  /** Names the document that opened the channel. Undefined until one did. */
  generation?: number
  /** The terminals whose output the page fetches with its next attach. */
  withheld: Set<string>
}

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
  frameCounterOf: (pageId: number) => FrameCounter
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
  const turns = createActionTurns(terminals, acks, ownerOf)

  function stateOf(page: Page): WindowState {
    const known = windows.get(page)
    if (known) return known
    const state: WindowState = { withheld: new Set() }
    windows.set(page, state)
    page.on('destroyed', () => release(page))
    return state
  }

  function release(page: Page) {
    windows.delete(page)
    acks.drop(page)
    terminals.releaseConnection(ownerOf(page).connectionId)
  }

  const output = createOutputCoalescer<Page, TypedFrame>(
    ([page], { type, ...frame }) => {
      if (page) sendNow(page, type, frame)
    },
    { absorb: joinFrames },
  )

  function send(page: Page, type: string, data: unknown): boolean {
    if (page.destroyed) return false
    if (isFrame(data) && type === sequencedOutput) {
      if (isWithheld(page, data.terminalId)) return false
      output.enqueue([page], { ...data, type })
      return true
    }
    // What tells of a terminal, or of what its output led to, must not overtake that.
    if (type.startsWith('terminal') || isOrderedAfterOutput(type)) output.flush()
    return sendNow(page, type, data)
  }

  function isWithheld(page: Page, terminalId: string): boolean {
    const { withheld } = stateOf(page)
    if (withheld.has(terminalId)) return true
    if (page.unreadUnits <= maxUnreadUnits) return false
    withheld.add(terminalId)
    send(page, 'terminal.delivery.notice', { kind: 'output-withheld', terminalId })
    return true
  }

  function sendNow(page: Page, type: string, data: unknown): boolean {
    if (page.destroyed) return false
    if (windows.get(page)?.generation === undefined) page.send(type, data)
    else page.send(terminalEventChannel, { type, data })
    const counter = frameCounterOf(page.id)
    counter.frameSent(...measureFrame(type, data))
    const kind = noticeKindOf(type, data)
    if (kind !== undefined) counter.noticeSent(kind)
    return true
  }

  /**
   * Opens the channel of a document, which comes before it attaches views. The views of the document before it have
   * gone with that document.
   */
  function open(page: Page): number {
    const state = stateOf(page)
    if (state.generation !== undefined) terminals.releaseConnection(ownerOf(page).connectionId)
    state.withheld.clear()
    return (state.generation = ++lastGeneration)
  }

  function attachView(page: Page, payload: unknown) {
    if (page.destroyed) return
    invoke.onInvoke(page.id)
    const { generation } = stateOf(page)
    attachTerminalView(
      terminals,
      {
        owner: ownerOf(page),
        generation,
        isCurrent: () => !page.destroyed && windows.get(page)?.generation === generation,
        send(type, data) {
          const { attachment } = recordOf(data) ?? {}
          if (isRecord(attachment)) stateOf(page).withheld.delete(String(recordOf(payload)?.terminalId))
          return send(page, type, data)
        },
        admit() {
          if (isRemotePage(invoke, page)) throw new ChannelRefusedError('terminal.attachView')
        },
        bound(elapsedMs) {
          if (elapsedMs >= slowInvokeMs) invoke.onSlowInvoke('terminal.attachView', elapsedMs, page.id, 2)
          // What a page that went away meanwhile has got is let go of at once.
          if (page.destroyed) release(page)
        },
      },
      payload,
    )
  }

  function applyAction(page: Page, action: unknown) {
    if (!page.destroyed && !isRemotePage(invoke, page)) turns.apply(page, action)
  }

  function setHidden(page: Page, isHidden: unknown) {
    if (!page.destroyed) terminals.setWindowHidden(ownerOf(page).connectionId, isHidden === true)
  }

  const removals = [
    registerInvokeHandler(invoke, 'terminal:open', open),
    invoke.channels.on('terminal.attachView', attachView),
    invoke.channels.on('terminal:action', applyAction),
    invoke.channels.on('terminal:window-hidden', setHidden),
  ]

  return {
    send,
    dispose() {
      for (const remove of removals) remove()
      output.dispose()
      acks.dispose()
    },
  }
}
