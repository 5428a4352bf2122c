import { createContext } from 'react'

/** The applications of the back end's computer that open files. */
export interface OutsideApps {
  getInstalledEditors(): Promise<{ id: string }[]>
  openInEditor(editorId: string, path: string, place?: { line: number; column?: number }): Promise<void>
  openFileWithDefaultApp(path: string): Promise<void>
  revealInFileManager(path: string): Promise<void>
}

/** Null where nothing opens files. */
export const OutsideAppsContext = createContext<OutsideApps | null>(null)
