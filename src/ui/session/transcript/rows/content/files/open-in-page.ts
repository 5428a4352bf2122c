import { createContext } from 'react'
import type { FileCandidate } from './file-candidate.ts'

/** Opens a file in the page; answers false when the page doesn't show it. */
export type OpenInPage = (file: FileCandidate) => Promise<boolean>

/** Opens files in the surrounding page, if it has a view for them; else null. */
export const OpenInPageContext = createContext<OpenInPage | null>(null)
