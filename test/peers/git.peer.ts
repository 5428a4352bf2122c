import { execFileSync } from 'node:child_process'
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { delimiter, join } from 'node:path'
import type { Peer } from './run.ts'

/**
 * A Debian whose git has ahead-behind counts, merges of trees and ref tables. Its binary needs a newer C library; its
 * source does not.
 */
const suite = 'trixie'
const projectFolder = join(import.meta.dirname, '../..')
const home = join(projectFolder, '.cache', 'peers', 'git')
const installed = join(home, 'installed')
const gitTests = ['src/backend/git', 'src/backend/repos', 'src/backend/server/handlers/git']

const run = (cwd: string, program: string, args: string[], env = process.env) =>
  void execFileSync(program, args, { cwd, env, stdio: ['ignore', 'inherit', 'inherit'] })

/** The archive that this machine's own packages come from. */
function readArchiveAddress(): string {
  for (const file of globSync(['/etc/apt/sources.list', '/etc/apt/sources.list.d/*'])) {
    const address = /^(?:URIs:|deb(?: \[.*?\])?)\s+(\S+\/debian)\/?(?:\s|$)/m.exec(readFileSync(file, 'utf8'))?.[1]
    if (address) return address
  }
  throw new Error('A newer git is built from a Debian source package, and this machine has no Debian sources list.')
}

function buildGit() {
  rmSync(home, { recursive: true, force: true })
  for (const folder of ['lists/partial', 'cache', 'source']) mkdirSync(join(home, folder), { recursive: true })
  writeFileSync(join(home, 'sources.list'), `deb-src ${readArchiveAddress()} ${suite} main\n`)
  // Lists of its own, so that the machine's stay as they are.
  const apt = Object.entries({
    'Dir::Etc::sourcelist': join(home, 'sources.list'),
    'Dir::Etc::sourceparts': '-',
    'Dir::State::lists': join(home, 'lists'),
    'Dir::Cache': join(home, 'cache'),
  }).flatMap(([name, value]) => ['-o', `${name}=${value}`])
  run(home, 'apt-get', [...apt, '-qq', 'update'])
  run(home, 'apt-get', [...apt, '-qq', 'source', '--download-only', 'git'])
  run(home, 'tar', ['-xf', ...globSync('git_*.orig.tar.xz', { cwd: home }), '-C', 'source', '--strip-components=1'])

  const without = ['GETTEXT', 'TCLTK', 'PERL', 'CURL', 'EXPAT', 'OPENSSL'].map((part) => `NO_${part}=1`)
  const settings = [...without, 'CFLAGS=-O0', `prefix=${installed}`]
  run(join(home, 'source'), 'make', ['-s', `-j${availableParallelism()}`, ...settings, 'install'])
}

export default {
  what: 'the tests of git and of repositories, on a newer git than that of this machine',
  async run() {
    if (!existsSync(join(installed, 'bin', 'git'))) buildGit()
    // Built without an HTTP library, it finds the machine's helper for such remotes on the search path.
    const helpers = execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim()
    const env = { ...process.env, PATH: [join(installed, 'bin'), process.env.PATH, helpers].join(delimiter) }
    run(projectFolder, 'git', ['--version'], env)
    run(projectFolder, process.execPath, ['node_modules/vitest/vitest.mjs', 'run', '--maxWorkers=4', ...gitTests], env)
  },
} satisfies Peer
