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
  /** Names of those that were left out. */
  tooLarge: string[]
  tooLargeLimitBytes?: number
}

/** The files that the person has copied, or an image as if it were one. Each answers nothing when there are none. */
export interface HostClipboard {
  readFileSelection?(options?: { paths: boolean }): Promise<ClipboardFileSelection | undefined>
  readFiles?(): Promise<readonly ClipboardFile[] | undefined>
  readFilePaths?(): Promise<readonly string[]>
}
