import type { FileWindow } from '#contract/requests/file-bytes.ts'
import { askPatiently } from '#ui/foundation/client/ask-patiently.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

export type FileReader = { app: Pick<BackendClient['app'], 'readFile'> }

const windowBytes = 4 * 1024 * 1024
/** A large file takes minutes, in which the connection may break more than once. */
const retryDelaysMs = [500, 1000, 2000, 4000, 8000, 15_000, 30_000]

/** Reads a whole file of the back end's machine, and answers its first window. Rejects when the file changes meanwhile. */
export async function readFileInChunks(
  { app }: FileReader,
  path: string,
  onWindow: (window: FileWindow, first: FileWindow) => unknown,
): Promise<FileWindow> {
  let first: FileWindow | undefined
  let offset = 0
  do {
    const range = { start: offset, maxBytes: windowBytes }
    const window = await askPatiently(() => app.readFile(path, range), retryDelaysMs)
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
