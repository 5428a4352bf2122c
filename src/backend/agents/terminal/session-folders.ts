// oxlint-disable-next-line no-restricted-imports -- the files are our own
import { chmodSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { isAbsolute, join, resolve, sep } from 'node:path'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { writePrivateFile } from '#backend/foundation/files/replace-file.ts'

/** A private folder for each terminal session: for its staged prompt, and for files that its program is pointed at. */
export interface SessionFolders {
  pathOf(sessionId: string, name: string): string
  /**
   * Reads a file; undefined only when it isn't there. Every listing of sessions asks, so that much is remembered. Fails
   * for a file that can't be read: it may hold what a person wrote.
   */
  read(sessionId: string, name: string): string | undefined
  /** Writes a file, whole or not at all, and answers its path. */
  write(sessionId: string, name: string, content: string): string
  /** Writes the files of the folder `mcp`, in place of all that it held. */
  writeMcpFiles(sessionId: string, files: Readonly<Record<string, string>>): { dir: string }
  remove(sessionId: string, name?: string): void
  /** Removes the folders of sessions that are gone. */
  sweep(exists: (sessionId: string) => boolean): Promise<void>
}

export function createSessionFolders(root: string): SessionFolders {
  const pathOf = (sessionId: string, name = '') => join(root, sessionId, name)
  const remove = (sessionId: string, name?: string) => rmSync(pathOf(sessionId, name), { recursive: true, force: true })
  const missing = new Set<string>()

  return {
    pathOf,
    remove,
    read(sessionId, name) {
      const path = pathOf(sessionId, name)
      try {
        return missing.has(path) ? undefined : readFileSync(path, 'utf8')
      } catch (err) {
        if (!isMissing(err)) throw err
        missing.add(path)
        return undefined
      }
    },
    write(sessionId, name, content) {
      const path = pathOf(sessionId, name)
      writePrivateFile(path, content)
      missing.delete(path)
      return path
    },
    writeMcpFiles(sessionId, files) {
      const dir = pathOf(sessionId, 'mcp')
      remove(sessionId, 'mcp')
      try {
        mkdirSync(dir, { recursive: true, mode: 0o700 })
        restrict(dir)
        for (const [name, content] of Object.entries(files)) {
          const path = resolve(dir, ...name.split('/'))
          if (isAbsolute(name) || !path.startsWith(dir + sep))
            throw new Error(`MCP file path escapes its folder: ${name}`)
          writePrivateFile(path, content)
        }
      } catch (err) {
        remove(sessionId, 'mcp')
        throw err
      }
      return { dir }
    },
    async sweep(exists) {
      const orphans = (await readdir(root).catch(() => [])).filter((sessionId) => !exists(sessionId))
      await Promise.all(orphans.map((sessionId) => rm(pathOf(sessionId), { recursive: true, force: true })))
    },
  }
}

function restrict(folder: string): void {
  try {
    chmodSync(folder, 0o700)
  } catch {
    // Some file systems know no modes; the data folder around it is private all the same.
  }
}
