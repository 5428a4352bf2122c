import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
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
    if ((err as NodeJS.ErrnoException).code === 'ENOENT') return {}
    throw err
  }
}

/** Names, sizes and times of all files that a part is made from. Every start waits for it. */
export function readFingerprints(): Fingerprints {
  const source = join(root, 'src')
  const files = readdirSync(source, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map(({ parentPath, name }) => `${parentPath}/${name}`.slice(source.length + 1).replaceAll('\\', '/'))
    .toSorted()
  const stamps = new Map<string, string>()
  const stampOf = (file: string) => {
    const { mtimeMs, size } = statSync(`${root}/${file}`)
    return `${file} ${mtimeMs} ${size}\n`
  }
  return Object.fromEntries(
    partNames.map((part) => {
      const { config, isInput } = parts[part]
      const hash = createHash('sha256')
      const inputs = [
        ...files.filter(isInput).map((file) => `src/${file}`),
        config,
        'package-lock.json',
        'package.json',
      ]
      for (const file of inputs) hash.update(stamps.getOrInsertComputed(file, stampOf))
      return [part, hash.digest('hex').slice(0, 16)]
    }),
  ) as Fingerprints
}
