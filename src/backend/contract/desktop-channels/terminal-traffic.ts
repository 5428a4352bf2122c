import { recordOf } from '#common/json/read.ts'
import { encodeErrorText } from '#common/server/coded-error.ts'
import {
  isTerminalActionRequest,
  type TerminalActionReceipt,
  type TerminalActionRequest,
} from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import type { AckBatcher } from './ack-batcher.ts'

/** What the connections of pages use of the terminal service. */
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
  applyAction(action: TerminalActionRequest, owner: TerminalViewOwner): Promise<TerminalActionReceipt>
  /** Nobody can see the page now. */
  setWindowHidden(connectionId: string, hidden: boolean): void
  /** The page that held views under this connection has gone. */
  releaseConnection(connectionId: string): void
}

export interface TerminalViewOwner {
  connectionId: string
  /** Who is calling: `desktop` for the person at this computer, else the remote session. */
  principal: string
}

/** A page that asks for a view, reached over whatever it asked on. */
export interface AttachingPage {
  owner: TerminalViewOwner
  /** Names the page's connection in the answer. */
  generation: number | undefined
  /** Whether the document that asked is still there. */
  isCurrent(): boolean
  /** Answers false when the message can't reach the page now. */
  send(type: string, data: unknown): boolean
  /** Throws what keeps the page from terminals. */
  admit?(): void
  /** Told how long binding took. */
  bound?(elapsedMs: number): void
}

const maxRequestIdLength = 128

/** Answers a page's `terminal.attachView` with `terminal.attachView.result`; a message without a usable id gets none. */
export function attachTerminalView<Admission>(
  terminals: TerminalChannelService<Admission>,
  page: AttachingPage,
  payload: unknown,
): void {
  const { requestId, terminalId, request } = recordOf(payload) ?? {}
  if (typeof requestId !== 'string' || requestId.length > maxRequestIdLength) return
  const { owner, generation } = page
  const answer = (outcome: { attachment: TerminalAttachResult } | { error: string }) =>
    page.send('terminal.attachView.result', { requestId, generation, ...outcome })
  const attempt = (action: () => void) => {
    try {
      action()
    } catch (err) {
      answer({ error: errorTextOf(err) || 'Terminal view binding failed.' })
    }
  }

  attempt(() => {
    page.admit?.()
    if (typeof terminalId !== 'string' || !terminals.isAttachRequest(request)) {
      throw new Error('Malformed terminal view request.')
    }
    terminals.openViewAttach(terminalId, request, owner, (admission) => {
      // The document that asked may have gone while the terminal's screen was read.
      if (admission !== undefined && !page.isCurrent()) return
      const startedAt = performance.now()
      attempt(() =>
        terminals.attachView(
          { terminalId, request, owner, admission },
          (type, data) => page.send(type, data),
          (attachment) => answer({ attachment }),
        ),
      )
      page.bound?.(performance.now() - startedAt)
    })
  })
}

/** Applies what pages type, each page's actions one at a time and in the order in which they came. */
export interface ActionTurns<Client> {
  apply(client: Client, action: unknown): void
}

export function createActionTurns<Client extends object>(
  terminals: Pick<TerminalChannelService, 'applyAction'>,
  acks: AckBatcher<Client>,
  ownerOf: (client: Client) => TerminalViewOwner,
): ActionTurns<Client> {
  const turns = new WeakMap<Client, Promise<void>>()

  async function applyInTurn(client: Client, action: TerminalActionRequest) {
    const { producerId, seq } = action
    try {
      const receipt = await terminals.applyAction(action, ownerOf(client))
      if (receipt.status === 'applied' && !receipt.code) acks.applied(client, producerId, seq)
      else acks.answer(client, { producerId, seq, receipt })
    } catch (err) {
      acks.answer(client, {
        producerId,
        seq,
        error: err instanceof Error ? errorTextOf(err) : 'Terminal action failed.',
      })
    }
  }

  return {
    apply(client, action) {
      if (!isTerminalActionRequest(action)) return
      turns.set(
        client,
        (turns.get(client) ?? Promise.resolve()).then(() => applyInTurn(client, action)),
      )
    },
  }
}

const errorTextOf = (err: unknown): string => (err instanceof Error ? encodeErrorText(err) : '')
