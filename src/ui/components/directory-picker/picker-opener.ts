import { createContext, use } from 'react'

export interface DirectoryPickerOptions {
  /** `file-path`: files can be chosen too. */
  mode: 'directory' | 'file-path'
  title?: string | undefined
  /** The folder that is shown first. */
  defaultPath?: string | undefined
  /** Offers files of the device that shows the page, for callers that can take them. */
  takesUploads?: boolean
}

export interface DirectoryPickerProps {
  options: DirectoryPickerOptions
  onPick: (path: string) => void
  onUpload: (files: readonly File[]) => void
  onCancel: () => void
}

/** A path, files to upload, or nothing when the person changed their mind. */
export type PickerAnswer = string | readonly File[] | undefined

export interface PickerOpener {
  open(options: DirectoryPickerOptions): Promise<PickerAnswer>
}

/** What `DirectoryPickerHost` offers to the pages below it. */
export const PickerOpenerContext = createContext<PickerOpener | null>(null)

export const useDirectoryPickerOpener = (): PickerOpener | null => use(PickerOpenerContext)
