import { createContext } from 'react'

/** The applications that open files for the person. Some editors reach those of another machine; nothing else does. */
export interface OutsideApps {
  getInstalledEditors(): Promise<readonly { id: string; name?: string }[]>
  openInEditor(editorId: string, path: string, place?: { line: number; column?: number }): Promise<void>
  openFileWithDefaultApp?: (path: string) => Promise<void>
  revealInFileManager?: (path: string) => Promise<void>
}

/** The applications of the back end's computer. Null where nothing opens files. */
export const OutsideAppsContext = createContext<OutsideApps | null>(null)
