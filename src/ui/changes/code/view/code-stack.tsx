import { lazy } from 'react'

/** The renderer is large, and comes with the first code that is shown. */
export const CodeStack = lazy(async () => ({ default: (await import('./drawn-code-stack.tsx')).DrawnCodeStack }))

export type { CodeStackProps, RenderedItemsReport } from './drawn-code-stack.tsx'
