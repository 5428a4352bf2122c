/** `path` is set when the file was asked for by reference, `data` (in Base64) when by content. */
export interface ClipboardFile {
  name: string
  mimeType: string
  sizeBytes: number
  path?: string
  data?: string
}

export interface ClipboardFileSelection {
  files: ClipboardFile[]
  /** The names of the files that were too large, and were left out. */
  tooLarge: string[]
  tooLargeLimitBytes?: number
}

/**
 * The files that the person has copied, or a copied image as if it were a file. Each method answers nothing when there
 * are none.
 */
export interface HostClipboard {
  readFileSelection?(options?: { paths: boolean }): Promise<ClipboardFileSelection | undefined>
  readFiles?(): Promise<readonly ClipboardFile[] | undefined>
  readFilePaths?(): Promise<readonly string[]>
}
