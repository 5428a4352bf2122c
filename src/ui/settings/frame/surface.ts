import { createContext } from 'react'

/** `overlay`: over what the window shows. `route`: the page that the window's address names. `window`: all that it shows. */
export type SettingsPresentation = 'overlay' | 'route' | 'window'

export interface SettingsSurface {
  presentation: SettingsPresentation
  /** Hears when a page stands for the first time. */
  onFirstContent: (() => void) | undefined
  /** Leaves the settings; missing where nothing lies behind them. */
  leave?: (() => void) | undefined
}

export const SettingsSurfaceContext = createContext<SettingsSurface>({
  presentation: 'overlay',
  onFirstContent: undefined,
})
