import { execFileSync } from 'node:child_process'
import { createPublicKey, type KeyObject } from 'node:crypto'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { bridgeSources } from '#backend/agents/launch/bridge-bundles.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { tarProgram } from '#backend/foundation/processes/windows-system-program.ts'
import { readSignedFeed, signFeed, systemName, type Feed } from '#platform/updater/feed.ts'
import { currentLinkName, releaseFileName, versionsFolderName } from '#platform/updater/release.ts'
import { withLock } from '../setup/lock.js'
import { layersLock, pinnedNode } from '../setup/packages.js'
import { ownTarget, type BuildTarget } from './build-target.ts'
import { prepareTarget } from './foreign-target.ts'
import { buildOrbiterRuntime } from './orbiter-runtime.ts'
import { copyPackages, outsidePackages } from './outside-packages.ts'
import { dist } from './prepare.ts'
import { addServers } from './server-parts.ts'

export interface PackOptions {
  version: string
  /** Gets the package and the feed. */
  folder: string
  /** Signs the feed; without one the release takes no updates. */
  key: KeyObject | null
  /** Where the release will look for newer ones. */
  feedAddress: string
}

const isWindows = process.platform === 'win32'
const feedFileName = 'feed.json'

/** Packs the present build with all that it runs on, and announces it in the feed. Answers the package's path. */
export async function packRelease({ version, folder, key, feedAddress }: PackOptions): Promise<string> {
  mkdirSync(folder, { recursive: true })
  const work = join(folder, `.packing-${process.pid}`)
  const file = join(folder, `orvane-${version}-${systemName}.tar.gz`)
  try {
    await layOut(join(work, 'orvane'), {
      version,
      feed: feedAddress,
      updateKey: key ? createPublicKey(key).export({ type: 'spki', format: 'pem' }) : '',
    })
    execFileSync(tarProgram(), ['-czf', file, '-C', work, 'orvane'], { stdio: ['ignore', 'ignore', 'inherit'] })
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
  if (key) await announce(file, version, folder, key)
  return file
}

/** See `release.ts` of the updater for what lies where. */
async function layOut(root: string, facts: { version: string; feed: string; updateKey: string | Buffer }) {
  const own = join(root, versionsFolderName, facts.version)
  const app = join(own, 'app')
  mkdirSync(join(own, 'bin'), { recursive: true })
  cpSync(pinnedNode, join(own, 'bin', basename(pinnedNode)), { dereference: true })
  cpSync(dist, app, { recursive: true, dereference: true })
  await buildOrbiterRuntime(join(app, 'runtime'))
  const bridges = Object.values(bridgeSources)
  for (const { module, file } of bridges) {
    // Our own lies beside the runtime; the others are packages.
    const source = module.startsWith('file:') ? `../${file}` : module
    writeFileSync(join(app, 'runtime', file), `import ${JSON.stringify(source)}\n`)
  }
  const bridgeModules = bridges.map(({ module }) => module).filter((module) => !module.startsWith('file:'))
  copyPackages([...outsidePackages, ...bridgeModules], own)
  writeFileSync(join(own, 'package.json'), '{"type":"module"}\n')
  await withLock(layersLock, async () => addServers(own, dist, await prepareHostTargets()))
  writeFileSync(join(own, releaseFileName), `${JSON.stringify(facts, null, 2)}\n`)
  if (isWindows) {
    writeFileSync(join(root, 'orvane.cmd'), windowsLauncher(facts.version))
    writeFileSync(join(root, unpackedMark), '')
  } else {
    writeFileSync(join(own, 'orvane'), launcher, { mode: 0o755 })
    symlinkSync(`${versionsFolderName}/${facts.version}`, join(root, currentLinkName))
    symlinkSync(`${currentLinkName}/orvane`, join(root, 'orvane'))
  }
}

/** Whatever a desktop runs, the machines that it reaches mostly run Linux. */
const hostSystems = ['linux-x64', 'linux-arm64'] as const

async function prepareHostTargets(): Promise<BuildTarget[]> {
  const targets = [ownTarget]
  for (const key of hostSystems) if (key !== systemName) targets.push(await prepareTarget(key))
  return targets
}

const launcher = `#!/bin/sh
# Starts the version of Orvane that this file belongs to, through however many links.
here=$(dirname -- "$(readlink -f -- "$0")")
exec "$here/bin/node" "$here/app/main.js" "$@"
`

/** Lies beside the launcher until its version was started: it may have been unpacked over an older one. */
const unpackedMark = 'unpacked'

/** Packages hold no links there: unpacking one takes an administrator. */
const windowsLauncher = (version: string) =>
  [
    '@echo off',
    `if exist "%~dp0${unpackedMark}" rmdir "%~dp0${currentLinkName}" 2>nul`,
    `if not exist "%~dp0${currentLinkName}" mklink /J "%~dp0${currentLinkName}" "%~dp0${versionsFolderName}\\${version}" >nul && del "%~dp0${unpackedMark}" 2>nul`,
    `"%~dp0${currentLinkName}\\bin\\node.exe" "%~dp0${currentLinkName}\\app\\main.js" %*`,
    '',
  ].join('\r\n')

/** Keeps what other systems have added for the same version. */
async function announce(file: string, version: string, folder: string, key: KeyObject): Promise<void> {
  const feedFile = join(folder, feedFileName)
  const publicKey = createPublicKey(key).export({ type: 'spki', format: 'pem' }).toString()
  const last: Feed | null = existsSync(feedFile) ? readSignedFeed(readFileSync(feedFile, 'utf8'), publicKey) : null
  const feed: Feed = {
    version,
    packages: {
      ...(last?.version === version && last.packages),
      [systemName]: { address: basename(file), sha256: await hashFile(file), bytes: statSync(file).size },
    },
  }
  writeFileSync(feedFile, signFeed(feed, key))
}
