import { lazy } from 'react'

/** The renderer is large, and comes with the first code that is shown. */
export const FileCode = lazy(async () => ({ default: (await import('./drawn-file-code.tsx')).DrawnFileCode }))
