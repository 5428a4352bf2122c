import { createContext } from 'react'
import type { GraphOrientation } from './model/layout.ts'

/** The options of a graph that can be stored. */
export interface KeptGraphOptions {
  depth?: number
  orientation?: GraphOrientation
  /** Which sessions are shown; those that have ended are left out by default. */
  sessions?: 'active' | 'ended' | 'all'
  groupTools?: boolean
  autoZoom?: boolean
  followTree?: boolean
  zoomOnResize?: boolean
}

export interface GraphSettings {
  values: Omit<KeptGraphOptions, 'sessions'> & { liveOnly: boolean; endedOnly: boolean }
  onChange: (changes: KeptGraphOptions) => void
}

/**
 * Provided by views that store their graph's options themselves. Without it, the browser stores them for all graphs.
 */
export const GraphSettingsContext = createContext<GraphSettings | null>(null)
