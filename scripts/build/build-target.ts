import type { PlatformKey } from '#common/remote/platform-key.ts'
import { pinnedNode, root } from '../setup/packages.js'

/** The system for which something is built. */
export interface BuildTarget {
  platform: NodeJS.Platform
  arch: NodeJS.Architecture
  /** The pinned Node.js for that system. */
  node: string
  /** The folder whose `node_modules` holds the packages for that system. */
  packagesRoot: string
}

export const ownTarget: BuildTarget = {
  platform: process.platform,
  arch: process.arch,
  node: pinnedNode,
  packagesRoot: root,
}

export const platformKeyOf = ({ platform, arch }: BuildTarget): PlatformKey => `${platform}-${arch}` as PlatformKey

export const programName = (name: string, { platform }: Pick<BuildTarget, 'platform'> = ownTarget): string =>
  platform === 'win32' ? `${name}.exe` : name
