/*
 * Keeps the window's dark setting, zoom and size state up to date from events, so that pages can
 * read them without waiting.
 */
import {
  systemDarkArgument,
  windowEvents,
  windowPresets,
  type HostWindow,
  type WindowState,
} from '#contract/desktop-channels/host-bridge.ts'
import type { BridgeSide } from '../page-channels.ts'

/** Keeps what the main process tells about the window, so that a page can read it at any time. */
export function followWindow(bridge: BridgeSide): HostWindow {
  const darkArgument = bridge.startArgs.find((argument) => argument.startsWith(systemDarkArgument))
  // Stays undefined without the start argument, and `getSystemDark` then asks the media query.
  let isDark = darkArgument?.endsWith('1')
  bridge.on(windowEvents.systemDark, (value) => (isDark = value === true))

  let state: WindowState = { zoom: Number(bridge.preset(windowPresets.zoom) ?? 1), fullScreen: false, maximized: false }
  const fields = ['zoom', 'fullScreen', 'maximized'] as const
  // Each change makes a new object, so a state read earlier stays as it was. These run before the
  // page's listeners, which therefore read the new state.
  for (const field of fields) bridge.on(windowEvents[field], (value) => (state = { ...state, [field]: value }))

  return {
    getSystemDark: () => isDark ?? matchMedia('(prefers-color-scheme: dark)').matches,
    onSystemDarkChanged: (listener) => bridge.on(windowEvents.systemDark, (value) => listener(value === true)),
    getState: () => state,
    onStateChanged(listener) {
      const stops = fields.map((field) => bridge.on(windowEvents[field], () => listener()))
      return () => stops.forEach((stop) => stop())
    },
  }
}
