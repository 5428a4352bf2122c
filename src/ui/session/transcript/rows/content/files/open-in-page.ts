import { createContext } from 'react'
import type { FileCandidate } from './file-candidate.ts'

/** Answers whether the click is dealt with. */
export type OpenInPage = (file: FileCandidate) => Promise<boolean>

/** What of the files that a text names the page shows itself. Null where it shows none. */
export const OpenInPageContext = createContext<OpenInPage | null>(null)
