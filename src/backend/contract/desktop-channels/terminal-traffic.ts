import { recordOf } from '#common/json/read.ts'
import { encodeErrorText } from '#common/server/coded-error.ts'
import {
  isTerminalActionRequest,
  type TerminalActionReceipt,
  type TerminalActionRequest,
} from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import type { AckBatcher } from './ack-batcher.ts'

/** The members of the terminal service that the connections of pages use. */
export interface TerminalChannelService<Admission = unknown> {
  isAttachRequest(value: unknown): value is TerminalAttachRequest
  /**
   * Opens a view. It calls `ready` when the view may be bound, at once or later; what it passes then belongs to the
   * binding. It throws when the terminal or the request can't be served.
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
  /** Says whether nobody can see the page now. */
  setWindowHidden(connectionId: string, hidden: boolean): void
  /** Says that the page has gone that held views under this connection. */
  releaseConnection(connectionId: string): void
}

export interface TerminalViewOwner {
  connectionId: string
  /** Who is calling: `desktop` for the person at this computer, otherwise the remote session. */
  principal: string
}

/** A page that asks for a view, whatever carried its request. */
export interface AttachingPage {
  owner: TerminalViewOwner
  /** Names the page's connection in the answer. */
  generation: number | undefined
  /** Whether the document that asked is still there. */
  isCurrent(): boolean
  /** Sends a message to the page. Answers false when it can't reach the page now. */
  send(type: string, data: unknown): boolean
  /** Throws when something keeps the page from terminals. */
  admit?(): void
  /** Called with the time that binding took. */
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
