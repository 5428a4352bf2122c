import { randomBytes } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { renameWhenFree, renameWhenFreeSync } from './rename-when-free.ts'

const partialPathOf = (path: string) => `${path}.${process.pid}.${randomBytes(6).readUIntBE(0, 6).toString(36)}.tmp`

/** Replaces a file's content in one step: whoever reads it meanwhile gets the old file or the new one, whole. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode?: number,
  { flush = false } = {},
): Promise<void> {
  const partial = partialPathOf(path)
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(partial, content, { mode, flag: 'wx', flush })
    await renameWhenFree(partial, path)
  } catch (err) {
    await rm(partial, { force: true })
    throw err
  }
}

/** `replaceFile` for a small private file of ours, in a folder that is there. */
export function replacePrivateFileSync(path: string, content: string | Uint8Array, { flush = false } = {}): void {
  const partial = partialPathOf(path)
  try {
    writeFileSync(partial, content, { mode: 0o600, flag: 'wx', flush })
    renameWhenFreeSync(partial, path)
  } catch (err) {
    rmSync(partial, { force: true })
    throw err
  }
}

/** `replacePrivateFileSync` where the folder may be missing. It is made for the person alone, too. */
export function writePrivateFile(path: string, content: string | Uint8Array, options?: { flush?: boolean }): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  replacePrivateFileSync(path, content, options)
}
