import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const runsFromSource = import.meta.url.endsWith('.ts')

/** The built pages lie beside the built programs; a program that runs from source shows the last build's. */
export const pagesFolder = fileURLToPath(new URL(runsFromSource ? '../../dist/pages/' : './pages/', import.meta.url))

/** Differs from build to build; null for a program that runs from its sources. */
export function readBuildId(): string | null {
  const file = new URL('./build.json', import.meta.url)
  if (runsFromSource || !existsSync(file)) return null
  return createHash('sha256').update(readFileSync(file)).digest('hex').slice(0, 16)
}
