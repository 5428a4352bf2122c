import { execSync } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

export interface PinnedProgram {
  packageName: string
  version: string
  /** The command that the package brings. */
  command: string
}

/** Installs the package once, into a folder of its own under `.cache/peers`; answers the path of its command. */
export function installPinned({ packageName, version, command }: PinnedProgram): string {
  const folder = join(import.meta.dirname, '../../../.cache/peers', `${packageName.split('/').at(-1)}-${version}`)
  const done = join(folder, 'installed')
  if (!existsSync(done)) {
    mkdirSync(folder, { recursive: true })
    const manifest = { private: true, dependencies: { [packageName]: version }, allowScripts: { [packageName]: true } }
    writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest))
    // Grok's install script would put a copy of the program into the person's own home.
    const env = { ...process.env, GROK_HOME: join(folder, 'home') }
    execSync('npm install --no-audit --no-fund --loglevel=error', { cwd: folder, env, stdio: 'inherit' })
    writeFileSync(done, '')
  }
  return join(folder, 'node_modules/.bin', command)
}
