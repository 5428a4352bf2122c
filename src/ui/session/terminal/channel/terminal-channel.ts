import type { TerminalViewBinding } from '#common/terminal/views.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import type { DroppedTerminalInput } from './dropped-input.ts'
import { OrderedTerminalChannel } from './ordered-channel.ts'
import { PlainTerminalChannel } from './plain-channel.ts'

/** Sends a view's input and sizes to its terminal, in the order in which they came. */
export interface TerminalChannel {
  /** `typed` is false for the terminal's own answers to its program. */
  writeInput(text: string, typed?: boolean): void
  resize(cols: number, rows: number): void
  /** Keeps typed input back until `resume`. The terminal's own answers are dropped meanwhile. */
  suspend(reason: SuspendReason): void
  /** Resolves when input can be sent again. */
  resume(): Promise<void>
  /** Resolves when all input is answered. */
  drain(): Promise<void>
  /** How many typed characters have not been sent. */
  pendingInput(): number
  /** Drops the unsent input; answers how many typed characters that were. */
  discard(): number
  /** The view was attached again, perhaps under another id. */
  rebind(binding: TerminalViewBinding): void
  dispose(): void
}

/** `passive`: another view controls the terminal. `offline`: the back end can't be reached. */
export type SuspendReason = 'passive' | 'offline'

/** `unsure`: it isn't known yet whether the last input has arrived. */
export type ChannelStatus = 'open' | 'held' | 'unsure'

export interface TerminalChannelOptions {
  binding: TerminalViewBinding | undefined
  onStatusChange: (status: ChannelStatus) => void
  onInputDropped: (dropped: DroppedTerminalInput) => void
}

/** Creates the kind of channel that the terminal supports. */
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
