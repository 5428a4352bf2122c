import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { endProcessesNaming } from './processes.ts'

/** Goes with the scope that holds it (`using folder = temporaryFolder()`), or at the latest with the test process. */
export interface TemporaryFolder extends Disposable {
  path: string
  remove(): void
}

const present = new Set<TemporaryFolder>()
process.on('exit', () => {
  // A test that was broken off has ended nothing, and what it started may be made to outlive it.
  endProcessesNaming(...[...present].map(({ path }) => path))
  present.forEach((folder) => folder.remove())
})

export function temporaryFolder(files: Files = {}): TemporaryFolder {
  // Where the system's own temporary folder is a link, programs would report other paths than the test knows.
  const path = mkdtempSync(join(realpathSync(tmpdir()), 'orvane-test-'))
  writeFiles(path, files)
  const folder: TemporaryFolder = {
    path,
    remove() {
      present.delete(folder)
      // A program that was just killed may still be writing its last file.
      rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })
    },
    [Symbol.dispose]: () => folder.remove(),
  }
  present.add(folder)
  return folder
}

/** Contents by path, relative to a folder. */
export type Files = Record<string, string | Uint8Array>

export function writeFiles(folder: string, files: Files): void {
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
  }
}
