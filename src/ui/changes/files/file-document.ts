import type { FileLocation } from '#contract/requests/directories.ts'

export type ViewerFormat = 'image' | 'pdf' | 'markdown' | 'html' | 'svg'

/** A file as its viewer shows it, from the disk or from a commit. */
export interface FileDocument {
  /** `locating`: not read yet. `unreadable`: the read failed. */
  phase: 'locating' | 'unreadable' | 'ready'
  /** Absent for a file from a commit. */
  location?: FileLocation
  format: ViewerFormat | null
  /** Null when it isn't shown as text. */
  text: string | null
  binary: boolean
  /** The bytes of an image that was read whole. */
  completeRanges: readonly Uint8Array[] | null
  deleted: boolean
  /** Only a part was read. */
  partial: boolean
  totalBytes: number
  loadedBytes: number
  loadingRest: boolean
  loadRest: () => void
  errorMessage?: string
  retry: () => void
  /** The file's size, when it is too large to show. */
  tooLargeBytes?: number
}
