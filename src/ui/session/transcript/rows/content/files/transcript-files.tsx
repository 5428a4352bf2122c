import { createContext, use, useMemo, type ReactNode } from 'react'
import { useFileOpener, useOutsideApps } from './open-file.ts'

interface TranscriptFiles {
  openFile: ReturnType<typeof useFileOpener>
  /** Where the person can have a file opened outside of Orvane, links say how. */
  opensOutside: boolean
}

const TranscriptFilesContext = createContext<TranscriptFiles | null>(null)

/** Null outside of a transcript. */
export const useTranscriptFiles = (): TranscriptFiles | null => use(TranscriptFilesContext)

/** Opens the files that the rows of a transcript name. There may be hundreds, and each would read all that opens files. */
export function TranscriptFilesProvider({ children }: { children: ReactNode }) {
  const openFile = useFileOpener()
  const opensOutside = useOutsideApps() !== null
  const files = useMemo(() => ({ openFile, opensOutside }), [openFile, opensOutside])
  return <TranscriptFilesContext value={files}>{children}</TranscriptFilesContext>
}
