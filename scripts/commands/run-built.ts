import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { EntryName } from '#backend/foundation/entries.ts'
import { dist, prepareDist } from '../build/prepare.ts'

/**
 * Continues as one of the built programs. It runs in this same process: a second one would cost its start-up time at
 * every start, and Ctrl+C would have one more process to reach.
 */
export async function runBuilt(name: EntryName, args: string[]): Promise<void> {
  await prepareDist()
  const file = join(realpathSync(dist), `${name}.js`)
  process.argv = [process.execPath, file, ...args]
  await import(pathToFileURL(file).href)
}
