import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const runsFromSource = import.meta.url.endsWith('.ts')

/** What the build makes lies beside the built programs; a program that runs from source uses the last build's. */
const built = (name: string) =>
  fileURLToPath(new URL(runsFromSource ? `../../dist/${name}` : `./${name}`, import.meta.url))

export const pagesFolder = built('pages/')
/** What windows run in every document before the page's own code. */
export const hostScriptFile = built('host-script.js')
/** What Orbiters are published from. */
export const runtimeFolder = built('runtime/')

/** Differs from build to build; null for a program that runs from its sources. */
export function readBuildId(): string | null {
  const file = built('build.json')
  if (runsFromSource || !existsSync(file)) return null
  return createHash('sha256').update(readFileSync(file)).digest('hex').slice(0, 16)
}
