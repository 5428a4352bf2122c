/*
 * Sets up a library that starts real git processes, with quick polling and fixed answers for what
 * the application would otherwise decide. Commands, change events and announcements are collected
 * in arrays that the test shares with the listeners, so a test may empty them in place but can't
 * replace them. Disposing the result ends everything it started.
 */
import { spawn } from 'node:child_process'
import { devNull } from 'node:os'
import { join } from 'node:path'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { ChangeAnnouncement } from '#backend/git/providers/change-announcer.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createHostWatchingProvider } from '#backend/repos/watch/host/host-watching-provider.ts'
import { createGitLibrary, type GitLibraryOptions } from '../git-library.ts'

export type TestLibrary = ReturnType<typeof createTestLibrary>

/** A real git library for the repositories of `test/kit/repositories.ts`. It trusts every path. For `using`. */
export function createTestLibrary({
  restartDelayMs,
  ...options
}: Partial<GitLibraryOptions> & { restartDelayMs?: number } = {}) {
  const folder = temporaryFolder()
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  /** The arguments of every git process, joined by blanks. */
  const commands: string[] = []
  const changes: GitChangedEvent[] = []
  const announcements: ChangeAnnouncement[] = []

  // `restartDelayMs` is meant for this host alone, which is why it is split from the library's
  // options.
  const watchHost = createHostWatchingProvider({ logger, restartDelayMs })

  // Options of a test replace the defaults above them, except `env`, which is merged so that
  // setting one variable keeps the others.
  const library = createGitLibrary(events, {
    watchingProvider: watchHost,
    watchPolling: { gitDirIntervalMs: 50, workingTreeIntervalMs: 50 },
    logger,
    isPathTrusted: () => true,
    untrustedLocations: () => [],
    findRemoved: () => undefined,
    findRepositoryFolders: () => [],
    gitLocationCacheFile: join(folder.path, 'git-location.json'),
    whenPathKnown: async () => {},
    getEnvironment: async () => ({}),
    getToolEnvironment: async () => ({}),
    onMissingFolder: () => {},
    refreshIndexAfterWrites: false,
    validateUnwatchedCaches: true,
    // Notes the arguments without the program's name, then starts the process as usual.
    spawn(command, args, spawnOptions) {
      commands.push(args.join(' '))
      return spawn(command, args, spawnOptions)
    },
    ...options,
    // The person's own git settings must not reach the tests.
    env: { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1', ...options.env },
  })
  const { provider } = library
  events.on('git-changed', (event) => changes.push(event))
  provider.onDidAnnounceChanges((announcement) => announcements.push(announcement))

  return {
    library,
    provider,
    git: provider.git,
    cache: provider.cache,
    watchHost,
    events,
    logger,
    lines,
    commands,
    changes,
    announcements,
    // The library goes before the host that watches for it, and the folder last, since the
    // library's cache file lies there.
    [Symbol.dispose]() {
      library.dispose()
      watchHost.dispose()
      folder.remove()
    },
  }
}
