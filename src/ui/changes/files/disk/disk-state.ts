import type { FileWindow } from '#contract/requests/file-bytes.ts'
import { decodeReadChunks, type DecodedFile } from './decode-windows.ts'

/** A file of the disk, as far as it was read. */
export interface DiskFileState {
  fileVersion: string
  /** Changes with the file, and with how much of it was read. */
  version: string
  ranges: readonly FileWindow[]
  decoded: DecodedFile
  complete: boolean
  /** What the person saw first. After a change it is compared with the text of now. */
  baseline?: { fileVersion: string; text: string }
}

export const fileVersionOf = ({ mtimeMs, totalBytes }: Pick<FileWindow, 'mtimeMs' | 'totalBytes'>): string =>
  `${mtimeMs}-${totalBytes}`

export function nextDiskState(
  previous: DiskFileState | undefined,
  windows: readonly FileWindow[],
): DiskFileState | undefined {
  const [first] = windows
  const last = windows.at(-1)
  if (!first || !last) return previous
  const fileVersion = fileVersionOf(first)
  const version = `${fileVersion}:${windows.length}`
  if (previous?.version === version) return previous
  const decoded = decodeReadChunks(windows)
  const isSeenFirst = !previous?.baseline || previous.baseline.fileVersion === fileVersion
  const baseline =
    decoded.kind === 'text' && isSeenFirst ? { fileVersion, text: decoded.text } : (previous?.baseline ?? undefined)
  return {
    fileVersion,
    version,
    ranges: windows,
    decoded,
    complete: last.end >= last.totalBytes,
    ...(baseline && { baseline }),
  }
}
