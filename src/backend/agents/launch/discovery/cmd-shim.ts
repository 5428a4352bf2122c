import { win32 } from 'node:path'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { isFile } from './file-identity.ts'

/**
 * The script or program behind a command file of Windows, as package managers write them: what the file runs with all
 * its arguments. Null when it runs nothing of the kind.
 */
export function resolveCmdShim(path: string, platform: NodeJS.Platform = process.platform): string | null {
  if (platform !== 'win32') return null
  const shim = win32.extname(path) === '' ? `${path}.cmd` : path
  if (!/\.(cmd|bat)$/i.test(shim)) return null
  let text: string
  try {
    text = readOutsideTextSync(shim)
  } catch {
    return null
  }
  const target = parseCmdShim(text, win32.dirname(shim))
  return target && isFile(target) ? target : null
}

/** The path that follows stands in quotes: after the shim's own folder (`%~dp0`, `%dp0%`), or with its drive. */
const runsWithAllArguments = /"(?:%~?dp0%?[\\/]?([^"%]+)|([a-z]:[\\/][^"%]+))"\s+%\*/gi

export function parseCmdShim(text: string, folder: string): string | null {
  const targets = [...text.matchAll(runsWithAllArguments)].map(([, relative, absolute]) =>
    relative === undefined ? absolute! : win32.resolve(folder, relative),
  )
  return targets.find((target) => /\.(js|mjs|cjs|exe)$/i.test(target)) ?? null
}
