import type { TerminalViewBinding } from '#common/terminal/views.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { DroppedTerminalInput } from './dropped-input.ts'
import { OrderedTerminalChannel } from './ordered-channel.ts'
import { PlainTerminalChannel } from './plain-channel.ts'

/** Carries what a view types into its terminal, and the sizes that it gives it, in the order in which they came. */
export interface TerminalChannel {
  /** `typed` is false for what the terminal answers by itself. */
  writeInput(text: string, typed?: boolean): void
  resize(cols: number, rows: number): void
  /** Keeps what was typed until `resume`; what the terminal answers by itself is dropped meanwhile. */
  suspend(reason: SuspendReason): void
  /** Resolves when sending may go on. */
  resume(): Promise<void>
  /** Resolves when everything that was written has its answer. */
  drain(): Promise<void>
  /** How many typed characters have not been sent. */
  pendingInput(): number
  /** Forgets what was not sent; answers how many typed characters that were. */
  discard(): number
  /** The view was attached again, perhaps as another one. */
  rebind(binding: TerminalViewBinding): void
  dispose(): void
}

/** `passive`: another view controls the terminal. `offline`: the back end is out of reach. */
export type SuspendReason = 'passive' | 'offline'

/** `unsure`: nobody knows yet whether the last of it arrived. */
export type ChannelStatus = 'open' | 'held' | 'unsure'

export interface TerminalChannelOptions {
  binding: TerminalViewBinding | undefined
  onStatusChange: (status: ChannelStatus) => void
  onInputDropped: (dropped: DroppedTerminalInput) => void
}

/** Answers the kind of channel that the view's terminal takes. */
export function createTerminalChannel(
  client: BackendClient,
  terminalId: string,
  options: TerminalChannelOptions,
): TerminalChannel {
  const { binding } = options
  return binding?.capabilities.orderedActions
    ? new OrderedTerminalChannel(client, { ...options, binding })
    : new PlainTerminalChannel(client, terminalId)
}
