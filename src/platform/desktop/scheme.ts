import type { Shell } from '../shell.ts'

/** Loads what it needs when it is called: no start waits for it. */
export const claimScheme: NonNullable<Shell['claimScheme']> = async (scheme, program) => {
  if (process.platform === 'linux') {
    const { claimLinuxScheme } = await import('../linux/desktop-entry.ts')
    return claimLinuxScheme(scheme, program)
  }
  const { claimScriptedScheme } = await import('../scripted/scheme.ts')
  return claimScriptedScheme(scheme, program)
}
