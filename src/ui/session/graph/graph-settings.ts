import { createContext } from 'react'
import type { GraphOrientation } from './model/layout.ts'

/** What a place can keep of the graph that it shows. */
export interface KeptGraphOptions {
  depth?: number
  orientation?: GraphOrientation
  /** Off by default are the sessions that rest. */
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

/** Given by a place that keeps the options of its graph by itself. Elsewhere the browser keeps them for all graphs. */
export const GraphSettingsContext = createContext<GraphSettings | null>(null)
