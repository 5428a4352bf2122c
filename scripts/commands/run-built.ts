import { realpathSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { EntryName } from '#backend/foundation/entries.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { isSetByNpm } from '#backend/terminals/service/environment.ts'
import { dist, prepareDist } from '../build/prepare.ts'
import { binFolder, root } from '../setup/packages.js'

/**
 * Continues as one of the built programs. It runs in this same process: a second one would cost its start-up time at
 * every start, and Ctrl+C would have one more process to reach.
 */
export async function runBuilt(name: EntryName, args: string[]): Promise<void> {
  await prepareDist()
  leaveNpm()
  const file = join(realpathSync(dist), `${name}.js`)
  process.argv = [process.execPath, file, ...args]
  await import(pathToFileURL(file).href)
}

/**
 * npm tells its settings in this folder, and our packages' programs come first on the path. Agents and git's hooks inherit
 * both: they would test a project on our Node.js, and write its lock file in our way.
 */
function leaveNpm(): void {
  for (const name of Object.keys(process.env)) if (isSetByNpm(name)) delete process.env[name]
  const folders = (process.env.PATH ?? '').split(delimiter)
  // What npm puts first ends with this one. Behind it, a folder above ours is the person's own.
  const lastOfNpm = folders.findLastIndex((folder) => /[\\/]node-gyp-bin$/.test(folder))
  const isOurs = (folder: string, at: number) =>
    folder === binFolder ||
    at === lastOfNpm ||
    (at < lastOfNpm && /[\\/]node_modules[\\/]\.bin$/.test(folder) && holdsPath(join(folder, '../..'), root))
  process.env.PATH = folders.filter((folder, at) => !isOurs(folder, at)).join(delimiter)
}
