import { spawn, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { aptGetCommand, installWithApt } from './apt.js'
import { withLock } from './lock.js'
import { SetupError } from './machine.js'

export const root = fileURLToPath(new URL('../..', import.meta.url))
export const binFolder = join(root, 'node_modules/.bin')
/**
 * Brings the pinned Node.js for a system. Not every version comes out for every system, so each has its own in
 * `package.json`.
 */
export const nodePackage = (/** @type {string} */ platform, /** @type {string} */ arch) => {
  if (platform === 'win32') return `node-win-${arch}`
  return `node-${platform === 'darwin' && arch === 'arm64' ? 'bin-' : ''}${platform}-${arch}`
}
export const pinnedNode = join(
  root,
  'node_modules',
  nodePackage(process.platform, process.arch),
  'bin',
  process.platform === 'win32' ? 'node.exe' : 'node',
)
/** Where Node.js lay before each system had its own. Agents that have run since then start their hooks by this path. */
const formerNode = join(root, 'node_modules/node/bin/node')
export const setupLock = join(root, '.cache/setup.lock')
/** Held by whoever gets the packages of other systems, and packs them. */
export const layersLock = join(root, '.cache/layers.lock')

/** The first npm that keeps install scripts to the packages named in `allowScripts`. */
const oldestNpm = 11
const stamp = join(root, 'node_modules/.installed')

/** Installs the packages if the lock file changed since the last time; tells whether it did. */
export async function preparePackages() {
  return withLock(setupLock, async () => {
    if (arePackagesCurrent()) return false
    await provideNodeLibrary()
    console.error('Installing packages…')
    rmSync(stamp, { force: true })
    const wanted = wantedStamp()
    const hadFormerNode = existsSync(formerNode)
    // In place, never `npm ci`: others may be running programs out of this folder. The lock file stays as it is.
    await runNpm(['install', '--no-save', '--no-progress', '--loglevel=error'])
    if (!existsSync(pinnedNode)) {
      throw new SetupError(
        `The packages are installed, but ${pinnedNode} is missing. Delete node_modules and try again.`,
      )
    }
    if (hadFormerNode && !existsSync(formerNode)) {
      rmSync(formerNode, { force: true })
      mkdirSync(dirname(formerNode), { recursive: true })
      symlinkSync(pinnedNode, formerNode)
    }
    writeFileSync(stamp, wanted)
    return true
  })
}

export const arePackagesCurrent = () => existsSync(stamp) && readFileSync(stamp, 'utf8') === wantedStamp()

function wantedStamp() {
  const hash = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex')
  return `${process.platform}-${process.arch} ${hash}`
}

/** The pinned Node.js starts with this library alone, and a bare Debian lacks it. */
async function provideNodeLibrary() {
  const isThere = () => {
    const { stdout } = spawnSync('/sbin/ldconfig', ['-p'], { encoding: 'utf8' })
    // A system without that list has its own way with libraries.
    return process.platform !== 'linux' || !stdout || stdout.includes('libatomic.so.1')
  }
  if (isThere()) return
  await installWithApt(['libatomic1'], 'Node.js needs a library that this machine lacks.')
  if (isThere()) return
  throw new SetupError(
    `Node.js needs the library libatomic.so.1. Install it (on Debian: ${aptGetCommand} install libatomic1) and run the command again.`,
  )
}

async function runNpm(/** @type {string[]} */ args) {
  const npm = findNpm()
  const child = spawn(npm.file, [...npm.args, ...args], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: npm.shell,
  })
  const code = await new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('exit', resolve)
  })
  if (code !== 0) {
    throw new SetupError(
      'The packages could not be installed; npm says why above. Mend that and run the command again.',
    )
  }
}

function findNpm() {
  // npm tells its scripts where it is and what runs it; started by hand, the one on the path has to do.
  const { npm_execpath: cli, npm_node_execpath: node } = process.env
  const npm =
    cli && node
      ? { file: node, args: [cli], shell: false }
      : { file: 'npm', args: [], shell: process.platform === 'win32' }
  const { error, stdout } = spawnSync(npm.file, [...npm.args, '--version'], { encoding: 'utf8', shell: npm.shell })
  const version = Number.parseInt(stdout ?? '')
  if (error || Number.isNaN(version)) {
    throw new SetupError('npm is missing. It comes with Node.js: install a current Node.js and run the command again.')
  }
  return version >= oldestNpm ? npm : { ...npm, args: [...npm.args, 'exec', '--yes', `npm@${oldestNpm}`, '--'] }
}
