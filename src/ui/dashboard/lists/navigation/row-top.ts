import { createContext } from 'react'

/** Where in its list a row stands, in pixels. Only what has to know of each move reads it. */
export const RowTopContext = createContext<number | undefined>(undefined)
