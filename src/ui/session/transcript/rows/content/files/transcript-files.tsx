import { createContext, use, useMemo, type ReactNode } from 'react'
import { useFileOpener, useOutsideApps } from './open-file.ts'

interface TranscriptFiles {
  openFile: ReturnType<typeof useFileOpener>
  /** Files can be opened outside of Orvane, so links explain how. */
  opensOutside: boolean
}

const TranscriptFilesContext = createContext<TranscriptFiles | null>(null)

/** Null outside of a transcript. */
export const useTranscriptFiles = (): TranscriptFiles | null => use(TranscriptFilesContext)

/**
 * Provides the file opener for all rows of a transcript. There may be hundreds of rows, and each would otherwise read
 * the installed applications.
 */
export function TranscriptFilesProvider({ children }: { children: ReactNode }) {
  const openFile = useFileOpener()
  const opensOutside = useOutsideApps() !== null
  const files = useMemo(() => ({ openFile, opensOutside }), [openFile, opensOutside])
  return <TranscriptFilesContext value={files}>{children}</TranscriptFilesContext>
}
