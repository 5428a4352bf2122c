/*
 * Gives components the state of the desktop window and renders them anew when the host reports a
 * change.
 */
import { useSyncExternalStore } from 'react'
import type { WindowState } from '#contract/desktop-channels/host-bridge.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/**
 * One constant object, since `useSyncExternalStore` compares snapshots by identity and a new one
 * at each read would render without end.
 */
const inPlainBrowser: WindowState = { zoom: 1, fullScreen: false, maximized: false }

const subscribe = (listener: () => void) => getHostBridge()?.window?.onStateChanged?.(listener) ?? (() => {})
const read = () => getHostBridge()?.window?.getState?.() ?? inPlainBrowser

/** Of the desktop window that shows the page. */
export const useWindowState = (): WindowState => useSyncExternalStore(subscribe, read)
