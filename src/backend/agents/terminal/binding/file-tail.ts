import { closeSync, fstatSync, readSync } from 'node:fs'
import { openOutsideFileSync } from '#backend/foundation/files/outside-files.ts'

/** The whole lines among the last bytes of a file behind `startOffset`; null when it can't be read. */
export function readFileTail(path: string, budgetBytes: number, startOffset: number): string | null {
  let file: number | undefined
  try {
    file = openOutsideFileSync(path)
    const { size } = fstatSync(file)
    if (size < startOffset) return ''
    const from = Math.max(startOffset, size - budgetBytes)
    const bytes = Buffer.allocUnsafe(size - from)
    const text = bytes.toString('utf8', 0, readSync(file, bytes, 0, bytes.length, from))
    return text.slice(from > startOffset ? text.indexOf('\n') + 1 : 0, text.lastIndexOf('\n') + 1)
  } catch {
    return null
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
