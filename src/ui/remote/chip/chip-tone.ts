import type { AccentColor } from '#common/remote/connection-config.ts'
import type { ConnectionPhase } from '#common/remote/window-connection-state.ts'
import type { WindowConnectState } from '../data/connect-state.ts'

export interface ChipTone {
  tone: 'muted' | 'danger' | 'warning' | 'filled' | 'accent'
  /** The colour of the tone `accent`; the brand's without one. */
  accent?: AccentColor
}

/** `filled`: the window's own host, where the colour is to be seen from afar. */
export function remoteChipTone(
  phase: ConnectionPhase,
  connectState: Pick<WindowConnectState, 'state'> & { initiatedHere?: boolean },
  filled: boolean,
  accent: AccentColor | undefined,
): ChipTone {
  const { state, initiatedHere } = connectState
  const isRemote = filled || phase !== 'disconnected' || state !== 'idle'
  if (!isRemote) return { tone: 'muted' }
  if (state === 'error') return { tone: 'danger' }
  if ((state === 'connecting' && initiatedHere) || phase === 'reconnecting') return { tone: 'warning' }
  return filled ? { tone: 'filled' } : { tone: 'accent', ...(accent && { accent }) }
}
