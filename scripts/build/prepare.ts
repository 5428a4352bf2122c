import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { readFileSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { SetupError } from '../setup/machine.js'
import { root } from '../setup/packages.js'

/** Always points to the newest whole build. Programs run from the folder behind it, which stays while they live. */
export const dist = join(root, 'dist')

export const parts = {
  programs: { config: 'vite.programs.config.ts', isInput: (file: string) => !file.startsWith('ui/') },
  pages: { config: 'vite.config.ts', isInput: (file: string) => /^(ui|common|bridge|backend\/contract)\//.test(file) },
} as const

export type PartName = keyof typeof parts
export const partNames = Object.keys(parts) as PartName[]
export type Fingerprints = Record<PartName, string>

/** Brings `dist/` up to date with the sources; quick when it already is. */
export async function prepareDist(): Promise<void> {
  if (isCurrent()) return
  // The bundler gets a process of its own: it changes the environment and leaves much in memory.
  const child = spawn(process.execPath, [fileURLToPath(new URL('build.ts', import.meta.url))], {
    stdio: 'inherit',
    // Else a build that a test run needs first would hold the slow development forms of the libraries.
    env: { ...process.env, NODE_ENV: 'production' },
  })
  const code = await new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('exit', resolve)
  })
  if (code !== 0) throw new SetupError('Orvane could not be built; the reason stands above.')
}

export function isCurrent(wanted: Fingerprints = readFingerprints()): boolean {
  const built = readBuilt()
  return partNames.every((part) => built[part] === wanted[part])
}

/** The fingerprints that the present `dist/` was built from; none before the first build. */
export function readBuilt(): Partial<Fingerprints> {
  try {
    return JSON.parse(readFileSync(join(dist, 'build.json'), 'utf8')) as Fingerprints
  } catch (err) {
    // A power cut can leave the file empty.
    if (err instanceof SyntaxError || (err as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw err
  }
}

/** Names, sizes and times of all files that a part is made from. Every start waits for it, before the browser begins. */
export function readFingerprints(): Fingerprints {
  const stampOf = (file: string) => {
    const { mtimeMs, size } = statSync(root + file)
    // Whole numbers, because printing a fraction takes longer than the look at the file.
    return `${file} ${Math.round(mtimeMs * 1000)} ${size}\n`
  }
  const packages = stampOf('package.json') + stampOf('package-lock.json')
  const sources = listSources('').map((file) => ({ file, stamp: stampOf(`src/${file}`) }))
  return Object.fromEntries(
    partNames.map((part) => {
      const { config, isInput } = parts[part]
      const stamps = sources.filter(({ file }) => isInput(file)).map(({ stamp }) => stamp)
      return [part, hash('sha256', stampOf(config) + packages + stamps.join('')).slice(0, 16)]
    }),
  ) as Fingerprints
}

/** Paths below `src`, without tests and their helpers. */
function listSources(folder: string, found: string[] = []): string[] {
  for (const entry of readdirSync(`${root}src/${folder}`, { withFileTypes: true })) {
    const { name } = entry
    if (!entry.isDirectory()) {
      if (!name.includes('.test.')) found.push(folder + name)
    } else if (name !== 'testing') listSources(`${folder}${name}/`, found)
  }
  return found
}
