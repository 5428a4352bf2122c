import type { FileWindow } from '#contract/requests/file-bytes.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

export type FileReader = { app: Pick<BackendClient['app'], 'readFile'> }

const windowBytes = 4 * 1024 * 1024

/** Reads a whole file of the back end's machine, and answers its first window. Rejects when the file changes meanwhile. */
export async function readFileInChunks(
  { app }: FileReader,
  path: string,
  onWindow: (window: FileWindow, first: FileWindow) => unknown,
): Promise<FileWindow> {
  let first: FileWindow | undefined
  let offset = 0
  do {
    const window = await app.readFile(path, { start: offset, maxBytes: windowBytes })
    first ??= window
    const { start, end, bytes, totalBytes, mtimeMs } = window
    const isNext = start === offset && bytes.length === end - start && (totalBytes === 0 || end > offset)
    if (!isNext || totalBytes !== first.totalBytes || mtimeMs !== first.mtimeMs) {
      throw new Error('File changed while being read')
    }
    await onWindow(window, first)
    offset = end
  } while (offset < first.totalBytes)
  return first
}
