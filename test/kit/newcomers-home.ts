import { mkdtempSync, rmSync } from 'node:fs'
import { writeFiles, type Files } from './folders.ts'

/** A home folder outside of the temporary folder, of which newcomers are offered nothing. */
export function newcomersHome(files: Files = {}): Disposable & { path: string } {
  const path = mkdtempSync('/var/tmp/orvane-test-')
  const remove = () => rmSync(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 })
  process.once('exit', remove)
  writeFiles(path, { '.gitconfig': '[user]\n\tname = Ada\n\temail = ada@example.com\n', ...files })
  return { path, [Symbol.dispose]: remove }
}
