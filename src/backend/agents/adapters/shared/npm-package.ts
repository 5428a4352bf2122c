import { textOf } from '#common/json/read.ts'
import type { InstallMembers, InstallMethod } from '../members/install.ts'

/** The install members of a program that is published as an npm package. `others` are offered after `npm`. */
export function npmPackageMembers(
  packageName: string,
  others: Partial<Record<'linux' | 'darwin' | 'win32', readonly InstallMethod[]>> = {},
): Required<Pick<InstallMembers, 'installers' | 'fetchLatestVersion'>> {
  const npm = { id: 'npm', command: `npm install --global ${packageName}`, needsNode: true }
  return {
    installers: {
      linux: [{ ...npm, shell: 'sh' }, ...(others.linux ?? [])],
      darwin: [{ ...npm, shell: 'sh' }, ...(others.darwin ?? [])],
      win32: [{ ...npm, shell: 'cmd' }, ...(others.win32 ?? [])],
    },
    fetchLatestVersion: async ({ readPackageDocument }) =>
      textOf((await readPackageDocument(packageName))?.['dist-tags']?.latest) ?? null,
  }
}

/**
 * The installation by winget. It names winget's own source, because the other one, the store of Windows, asks for an
 * agreement first.
 */
export const wingetMethod = (packageId: string): InstallMethod => ({
  id: 'winget',
  command: `winget install --source winget --exact --id ${packageId}`,
  shell: 'cmd',
  requires: ['winget'],
})
