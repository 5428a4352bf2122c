import { useSyncExternalStore } from 'react'
import { finiteNumberOf, isRecord, textOf } from '#common/json/read.ts'
import { isConnectStage, type StageProgress } from '#common/remote/connect-progress.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { PortForward } from '#common/remote/remote-bridge.ts'
import type { WindowConnectionState } from '#common/remote/window-connection-state.ts'
import { createNoticedValue, type NoticedValue } from './noticed-value.ts'
import { getRemoteBridge } from '#ui/work/machines/remote-member.ts'

/** How far the connect is that the desktop makes for this window, or for one that it opens from here. */
export interface ConnectProgressRecord {
  /** May be empty. */
  configId: string
  /** The connection's name. */
  name?: string
  progress: StageProgress
  /** The connect is for this window itself. */
  ownWindow: boolean
  reason?: 'deep-link'
}

/**
 * The connection of this window. In a window that shows this computer, the phase is `disconnected`. Null until it is
 * known.
 */
const windowConnection = createNoticedValue<WindowConnectionState | null>({
  initial: null,
  label: 'remote-connection.initialFetch',
  open() {
    const { getState, onStateChanged } = getRemoteBridge() ?? {}
    if (!getState || !onStateChanged) return undefined
    return { read: getState, listen: (listener) => onStateChanged(({ state }) => listener(state)) }
  },
})

const connectProgress = createNoticedValue<ConnectProgressRecord | null>({
  initial: null,
  label: 'reading the progress of a connect',
  open() {
    const { getConnectProgress, onConnectProgress } = getRemoteBridge() ?? {}
    if (!getConnectProgress || !onConnectProgress) return undefined
    return {
      read: async () => toProgressRecord(await getConnectProgress()),
      listen: (listener) => onConnectProgress((notice) => listener(toProgressRecord(notice))),
    }
  },
})

const portForwards = createNoticedValue<readonly PortForward[]>({
  initial: [],
  label: 'reading the forwarded ports',
  open() {
    const { listPortForwards, onPortForwardsChanged } = getRemoteBridge() ?? {}
    if (!listPortForwards || !onPortForwardsChanged) return undefined
    return { read: listPortForwards, listen: (listener) => onPortForwardsChanged(({ forwards }) => listener(forwards)) }
  },
})

/** Null when nothing is under way, and for what an older desktop says in another form. */
export function toProgressRecord(notice: unknown): ConnectProgressRecord | null {
  if (!isRecord(notice) || !isRecord(notice.progress) || !isConnectStage(notice.progress.stage)) return null
  const { stage } = notice.progress
  const bytesDone = finiteNumberOf(notice.progress.bytesDone)
  const bytesTotal = finiteNumberOf(notice.progress.bytesTotal)
  const name = textOf(notice.name)
  return {
    configId: textOf(notice.configId) ?? '',
    ...(name && { name }),
    progress: { stage, ...(bytesDone !== undefined && { bytesDone }), ...(bytesTotal !== undefined && { bytesTotal }) },
    // The desktop tells a page only of its own window, unless it says otherwise.
    ownWindow: notice.ownWindow !== false,
    ...(notice.reason === 'deep-link' && { reason: notice.reason }),
  }
}

const useNoticed = <Value>({ subscribe, read }: NoticedValue<Value>): Value => useSyncExternalStore(subscribe, read)

export const useWindowConnectionState = (): WindowConnectionState | null => useNoticed(windowConnection)
export const useConnectProgress = (): ConnectProgressRecord | null => useNoticed(connectProgress)
export const usePortForwards = (): readonly PortForward[] => useNoticed(portForwards)

/** The saved connection that this window is bound to; undefined for one of this computer, and until it is known. */
export const useWindowConnection = (): ConnectionConfig | undefined => {
  const state = useWindowConnectionState()
  return state && state.phase !== 'disconnected' ? state.config : undefined
}
