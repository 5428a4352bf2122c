/*
 * Tells which optimizations the given git and platform can run, with a reason where one can't and
 * a note where applying it has side effects. Each is checked against one git feature, and the
 * monitor against the platform as well.
 */
import { localize } from '#backend/git/errors/messages.ts'
import { gitFeatures, type GitFeature } from '#backend/git/process/features.ts'
import type { Git } from '#backend/git/process/git.ts'

export type OptimizationId = 'untrackedCache' | 'fsmonitor' | 'backgroundMaintenance' | 'manyFiles' | 'sparseIndex'

export interface OptimizationCapability {
  id: OptimizationId
  supported: boolean
  /** Why it is not. */
  reason?: string
  /** What to know before applying it. */
  note?: string
}

const monitorPlatforms = new Set<NodeJS.Platform>(['win32', 'darwin', 'linux'])

export function getCapabilitiesCore(git: Git, platform = process.platform): Promise<OptimizationCapability[]> {
  // A version check that fails counts as unsupported, so one failure doesn't reject the whole
  // list.
  const supports = (feature: GitFeature) => git.supports(feature).catch(() => false)

  async function describe(id: OptimizationId, feature: GitFeature, note?: string): Promise<OptimizationCapability> {
    // Comes before the version check, since a newer git would not help on such a platform.
    if (id === 'fsmonitor' && !monitorPlatforms.has(platform))
      return { id, supported: false, reason: localize('Only available on Windows, macOS, and Linux') }
    if (await supports(feature)) return { id, supported: true, note }
    const reason =
      feature === 'git:maintenance:start:systemd'
        ? localize('Requires Git {0} or later (for systemd timer scheduling)', gitFeatures[feature])
        : localize('Requires Git {0} or later', gitFeatures[feature])
    return { id, supported: false, reason }
  }

  const skipHashNote = localize(
    'Also enables index.skipHash — Git before 2.40 reports the zeroed hash as corrupt, and some libgit2- and JGit-based tools may reject or misdiagnose the index',
  )
  // The checks run side by side, but the answers keep this order. On Linux, background maintenance
  // asks for the feature with systemd timers, and elsewhere for plain maintenance. The hash note
  // appears where git knows that setting.
  return Promise.all([
    describe('untrackedCache', 'git:untrackedCache'),
    describe('fsmonitor', 'git:fsmonitor'),
    describe('backgroundMaintenance', platform === 'linux' ? 'git:maintenance:start:systemd' : 'git:maintenance'),
    supports('git:index:skipHash').then((skips) =>
      describe('manyFiles', 'git:manyFiles', skips ? skipHashNote : undefined),
    ),
    describe(
      'sparseIndex',
      'git:sparse-index',
      localize(
        'Older Git versions and some tools that read the index directly do not understand sparse-directory entries',
      ),
    ),
  ])
}
