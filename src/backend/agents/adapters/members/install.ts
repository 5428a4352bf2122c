/** How the program is installed and kept up to date. */
export interface InstallMembers {
  /** By operating system, then by method id. */
  installers?: Partial<Record<NodeJS.Platform, Readonly<Record<string, InstallMethod>>>>
  /** Arguments with which an installed program updates itself. */
  updateArgs?: readonly string[]
  /** The text by which versions are compared, where the version itself doesn't do. */
  updateVersionKey?: (version: string) => string
  compatibilityAdvisories?: (path: string, version: string) => { id: string; version: string }[]
}

export interface InstallMethod {
  command: string
  args: readonly string[]
}
