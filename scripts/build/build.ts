import { cpSync, mkdirSync, readdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { build } from 'vite'
import packageJson from '../../package.json' with { type: 'json' }
import { withLock } from '../setup/lock.js'
import { root, setupLock } from '../setup/packages.js'
import { dist, isCurrent, partNames, parts, readBuilt, readFingerprints, type PartName } from './prepare.ts'

const builds = join(root, '.cache/builds')
/** A program keeps running from the build that it was started in, and may still load a part of it or start a helper. */
const keptBuilds = 10
const keptMs = 60 * 60_000

/** Elsewhere small scripts start Orbiters from these same programs, but Windows starts executables alone. */
const needsOrbiterRuntime = process.platform === 'win32'

process.chdir(root)
await withLock(setupLock, buildWhatIsStale).catch((err: unknown) => {
  console.error((err as Error).message)
  process.exitCode = 1
})

async function buildWhatIsStale(): Promise<void> {
  const wanted = readFingerprints()
  if (isCurrent(wanted)) return
  const built = readBuilt()
  const folder = join(builds, `${Date.now()}`)
  mkdirSync(folder, { recursive: true })
  try {
    // Programs first: their output lies around the folder of the pages.
    for (const part of partNames) {
      if (built[part] === wanted[part]) {
        copyPart(part, folder)
      } else {
        console.log(`Building the ${part}…`)
        const outDir = part === 'pages' ? join(folder, 'pages') : folder
        await build({ configFile: parts[part].config, logLevel: 'warn', build: { outDir, emptyOutDir: false } })
        if (part === 'programs' && needsOrbiterRuntime) await buildRuntime(join(folder, 'runtime'))
      }
    }
    writeFileSync(join(folder, 'build.json'), JSON.stringify({ version: packageJson.version, ...wanted }))
  } catch (err) {
    rmSync(folder, { recursive: true, force: true })
    throw err
  }
  pointDistTo(folder)
  removeOldBuilds()
}

async function buildRuntime(folder: string): Promise<void> {
  const { buildOrbiterRuntime } = await import('./orbiter-runtime.ts')
  await buildOrbiterRuntime(folder, { isPacked: false })
}

function copyPart(part: PartName, folder: string): void {
  const names = readdirSync(dist).filter((name) => (name === 'pages') === (part === 'pages') && name !== 'build.json')
  const options = { recursive: true, verbatimSymlinks: true }
  for (const name of names) cpSync(join(dist, name), join(folder, name), options)
}

/** A link that is renamed over the old one: whoever starts a program meanwhile gets the old build or the new one, whole. */
function pointDistTo(folder: string): void {
  const link = join(builds, 'next')
  rmSync(link, { force: true })
  // On Windows a relative path would count from the link's first place.
  symlinkSync(process.platform === 'win32' ? folder : relative(root, folder), link, 'junction')
  // Windows renames nothing over a folder link.
  if (process.platform === 'win32') rmSync(dist, { recursive: true, force: true })
  renameSync(link, dist)
}

function removeOldBuilds(): void {
  const old = readdirSync(builds).toSorted().slice(0, -keptBuilds)
  for (const name of old) {
    if (Date.now() - Number(name) > keptMs) rmSync(join(builds, name), { recursive: true, force: true })
  }
}
