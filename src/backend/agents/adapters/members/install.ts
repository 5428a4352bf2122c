/** How the program is installed and kept up to date. */
export interface InstallMembers {
  /** The ways to install the program, the best first. */
  installers?: Installers
  /** Arguments with which an installed program updates itself. */
  updateArgs?: readonly string[]
  /** The newest version that the installed one may be updated to. Without it, no update is ever announced. */
  fetchLatestVersion?: (lookup: VersionLookup) => Promise<string | null>
  /**
   * Called before an upgrade, when `updateArgs` alone aren't enough. Fails with a sentence for the user; so does
   * `verify`, which runs after the program has ended well.
   */
  prepareUpgrade?: (
    installed: VersionLookup & { path: string },
  ) => Promise<{ args?: readonly string[]; command?: string; verify?: () => Promise<void> }>
  /** The text to compare versions by, for a program whose version alone doesn't tell which is newer. */
  updateVersionKey?: (version: string) => string
  compatibilityAdvisories?: (path: string, version: string) => { id: string; version: string }[]
}

export type Installers = Partial<Record<NodeJS.Platform, readonly InstallMethod[]>>

export interface InstallMethod {
  id: string
  /** The command line of the installer. */
  command: string
  shell: 'powershell' | 'cmd' | 'sh' | 'bash'
  /** The installer runs through `npm`. */
  needsNode?: boolean
  /** The programs without which it cannot run. */
  requires?: readonly string[]
}

export interface VersionLookup {
  installedVersion: string | null
  signal: AbortSignal
  /** Reads from the registry that the person's own `npm` uses; null when it cannot be had. */
  readPackageDocument: (packageName: string) => Promise<PackageDocument | null>
}

/** What a package registry tells of one package. */
export interface PackageDocument {
  'dist-tags'?: Record<string, unknown>
  versions?: Record<string, unknown>
}
