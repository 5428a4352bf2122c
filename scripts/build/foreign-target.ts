/*
 * Prepares a folder under `.cache/targets` for each foreign system, with the packages and the
 * Node.js that npm has for it, and answers a `BuildTarget` that points there. This machine's own
 * system needs no installation. A stamp in the folder decides whether an earlier installation
 * still fits. A new one grows in a folder beside it and takes its place only when npm has
 * succeeded.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { PlatformKey } from '#common/remote/platform-key.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { SetupError } from '../setup/machine.js'
import { nodePackage, root } from '../setup/packages.js'
import { ownTarget, programName, type BuildTarget } from './build-target.ts'
import { orbiterPackage } from './orbiter.ts'
import { packagesOfServers } from './outside-packages.ts'

/** Gets what a build for the system takes: for another one than this, its own Node.js and packages from npm. */
export async function prepareTarget(platformKey: PlatformKey): Promise<BuildTarget> {
  const [platform, arch] = platformKey.split('-') as [NodeJS.Platform, NodeJS.Architecture]
  // Answers the very object, not an equal one: `buildOrbiter` compares with `ownTarget` by
  // identity to decide whether it must name another Node.js.
  if (platform === ownTarget.platform && arch === ownTarget.arch) return ownTarget
  if (platform === 'darwin')
    throw new SetupError('macOS runs only what was signed on a Mac, so the server for it can only be built on one.')
  const packagesRoot = join(root, '.cache/targets', platformKey)
  const target = {
    platform,
    arch,
    node: join(packagesRoot, `node_modules/${nodePackage(platform, arch)}/bin`, programName('node', { platform })),
    packagesRoot,
  }
  await install(target)
  return target
}

async function install({ platform, arch, packagesRoot }: BuildTarget): Promise<void> {
  const { dependencies, overrides } = packageJson
  const nodeVersions: Partial<Record<string, string>> = packageJson.optionalDependencies
  const node = nodePackage(platform, arch)
  const wanted = Object.fromEntries(
    [...packagesOfServers(), orbiterPackage].map((name) => [name, dependencies[name as keyof typeof dependencies]]),
  )
  // This text is both the `package.json` of the installation and its stamp, so a changed version,
  // override or root path leads to a new installation. The path of `no-program` is absolute
  // because npm runs in another folder.
  const facts = JSON.stringify({
    private: true,
    dependencies: {
      ...wanted,
      [node]: nodeVersions[node] ?? '*',
      'no-program': `file:${join(root, 'scripts/setup/no-program')}`,
    },
    overrides,
  })
  const stamp = join(packagesRoot, '.installed')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === facts) return
  console.log(`Getting the packages for ${platform}-${arch}…`)
  // Lying beside the final folder, it can be renamed into place, and the process id keeps two
  // builds at once out of each other's folder.
  const partial = `${packagesRoot}.${process.pid}`
  try {
    mkdirSync(partial, { recursive: true })
    writeFileSync(join(partial, 'package.json'), facts)
    const system = [`--os=${platform}`, `--cpu=${arch}`, ...(platform === 'linux' ? ['--libc=glibc'] : [])]
    // Scripts of packages would run for this system, and its programs are no good here.
    const args = ['install', ...system, '--ignore-scripts', '--force', '--no-audit', '--no-fund', '--loglevel=error']
    // On Windows npm is a command script, which starts only through a shell. A status of `null`,
    // when npm couldn't start or was killed, counts as a failure too.
    const { status } = spawnSync('npm', args, { cwd: partial, stdio: 'inherit', shell: process.platform === 'win32' })
    if (status !== 0) throw new SetupError(`The packages for ${platform}-${arch} could not be had; npm says why above.`)
    // Written last, so a folder with a stamp holds a finished installation.
    writeFileSync(join(partial, '.installed'), facts)
    rmSync(packagesRoot, { recursive: true, force: true })
    await renameWhenFree(partial, packagesRoot)
  } finally {
    rmSync(partial, { recursive: true, force: true })
  }
}
