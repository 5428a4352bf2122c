import { randomBytes } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { renameWhenFree } from './rename-when-free.ts'

/** Whoever reads the file meanwhile gets the old one or the new one, whole. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode?: number,
  { flush = false } = {},
): Promise<void> {
  const partial = `${path}.${process.pid}.${randomBytes(6).readUIntBE(0, 6).toString(36)}.tmp`
  await mkdir(dirname(path), { recursive: true })
  try {
    await writeFile(partial, content, { mode, flag: 'wx', flush })
    await renameWhenFree(partial, path)
  } catch (err) {
    await rm(partial, { force: true })
    throw err
  }
}
