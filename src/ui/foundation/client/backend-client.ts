import { createContext, useContext } from 'react'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type { TerminalAttachRequest, TerminalAttachResult } from '#common/terminal/views.ts'
import type { BackendEventPayloads, EventName } from '#contract/events.ts'
import type { RequestClient } from '#contract/requests/calls.ts'

export type Unsubscribe = () => void

/**
 * The page's one road to the back end: `client.agent.sendPrompt(…)` calls a method of the contract, and
 * `client.events.onSessionUpdate(…)` hears an event. Nobody needs to know whether it leads to this computer's own back end
 * or over the network.
 */
export interface BackendClient extends RequestClient {
  readonly events: BackendEvents
  /** Events that carry a `callerId` name the page whose call caused them. */
  getCallerId(): Promise<string>

  /** Missing where the back end lives in the application that shows the page. */
  readonly connection?: ServerConnection

  /** `session-update` comes only for sessions that somebody holds here. */
  readonly sessionStreams: SessionStreamChannel

  /**
   * `context.attached` hears of the attachment before any later output is delivered, which the answer's own `then` may not.
   * An attachment that comes too late for everybody is closed again.
   */
  attachTerminalView(
    terminalId: string,
    request: TerminalAttachRequest,
    context?: { attached(attachment: TerminalAttachResult): void },
  ): Promise<TerminalAttachResult>
  /** Fails when nobody can tell whether the action arrived. */
  sendTerminalAction(action: TerminalActionRequest): Promise<TerminalActionReceipt>
  /** Hears `connected` when terminals can be reached again. */
  onTerminalConnectionState(listener: (state: ConnectionState) => void): Unsubscribe
  /** Hears which terminal's output was held back: its views attach again, from their cursors. */
  onTerminalOutputWithheld(listener: (terminalId: string) => void): Unsubscribe
  /** The older form of output, of this terminal alone. */
  onTerminalOutput(terminalId: string, listener: (payload: unknown) => void): Unsubscribe
}

/** The last two are for good: the page's session has ended, or its server has. */
export type ConnectionState = 'connecting' | 'connected' | 'reconnecting' | 'revoked' | 'server-shutdown'

export interface ServerConnection {
  state: () => ConnectionState
  onState: (listener: (state: ConnectionState) => void) => Unsubscribe
  /** Hears which build serves the page, on each connection; null when the server runs from its sources. */
  onServerBuild: (listener: (build: { buildId: string | null }) => void) => Unsubscribe
}

export type BackendEvents = {
  /** `onSessionUpdate` hears `session-update`, and so on for every event of the catalogue. */
  readonly [Name in EventName as `on${UpperCamel<Name>}`]: (
    listener: (payload: BackendEventPayloads[Name]) => void,
  ) => Unsubscribe
} & {
  /** The connection was lost and is there again: anything may have happened meanwhile. */
  onReconnect?(listener: () => void): Unsubscribe
  /** The page was too slow, and these events were left out. */
  onDeliveryGap?(listener: (gap: { all: boolean; events: readonly EventName[] }) => void): Unsubscribe
}

type UpperCamel<Name extends string> = Name extends `${infer First}-${infer Rest}`
  ? `${Capitalize<First>}${UpperCamel<Rest>}`
  : Capitalize<Name>

export interface SessionStreamChannel {
  /** Asks for a session's frames until the answered function is called. */
  acquire(sessionId: string): () => void
  /** Frames of this session were left out: its history is to be read on from the last known one. */
  onCursor(listener: (cursor: { sessionId: string }) => void): Unsubscribe
}

const BackendClientContext = createContext<BackendClient | null>(null)

export const BackendClientProvider = BackendClientContext.Provider

export function useBackendClient(): BackendClient {
  const client = useContext(BackendClientContext)
  if (!client) throw new Error('There is no BackendClientProvider around this component')
  return client
}
