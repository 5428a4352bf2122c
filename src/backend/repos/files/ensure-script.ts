import { randomUUID } from 'node:crypto'
// oxlint-disable-next-line no-restricted-imports -- the file is our own script
import { chmod, mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'

const ownerOnly = 0o700

/** Writes a script of ours where it is missing or was changed. Whoever runs it meanwhile sees the old or the new one, whole. */
export async function ensureScript(path: string, content: string): Promise<string> {
  const [text, stats] = await Promise.all([readFile(path, 'utf8'), stat(path)]).catch(() => [])
  if (text === content && stats && (stats.mode & 0o777) === ownerOnly) return path

  await mkdir(dirname(path), { recursive: true, mode: ownerOnly })
  // Two calls in this one process must not share the name.
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`
  try {
    await writeFile(temporary, content, { mode: ownerOnly })
    await chmod(temporary, ownerOnly)
    await rename(temporary, path)
  } finally {
    await rm(temporary, { force: true })
  }
  return path
}
