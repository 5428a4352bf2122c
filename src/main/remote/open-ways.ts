/*
 * Puts together what connecting to other machines needs from the app's settings, database and
 * program facts. `openConnecting` supplies the resolvers and the source of builds, and the connect
 * attempts reach hosts through those same resolvers, also for update locks. The caller gets one
 * object with all of it and ends it with a single `dispose`.
 */
import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { createUpdateLockClient } from '#backend/remote/install/update-lock.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { readCheckoutFolder, versionsFolderName, type Release } from '#platform/updater/release.ts'
import { ConnectAttempts, type ConnectAttemptsOptions } from './attempts/connect-attempts.ts'
import { HeldUpdateLocks } from './attempts/held-update-locks.ts'
import { openConnecting } from './attempts/open-connecting.ts'
import { createConnectionHintStore } from './hosts/connection-hints.ts'
import type { Ways } from './manager/connection-manager.ts'

export interface WaysOptions extends Pick<ConnectAttemptsOptions, 'describeWindow'> {
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  logger: ScopedLogger
  dataDir: string
  program: ProgramFacts
  desktopId: string
  remoteDirName: string
  profile: string | null
  canPrompt: () => Promise<boolean>
  onSocketLost: () => void
}

/** Which Orvane this is. */
export interface ProgramFacts {
  version: string
  channel: string
  /** Null in a checkout. */
  release: Release | null
}

export interface OpenedWays extends Ways, Pick<ReturnType<typeof openConnecting>, 'joinLive'> {
  dispose(): Promise<void>
}

/** Loaded with the first connection: most windows never leave this computer. */
export function openWays(options: WaysOptions): OpenedWays {
  const { db, logger, dataDir, program, desktopId, remoteDirName, profile, canPrompt, onSocketLost, describeWindow } =
    options
  const { release } = program
  const hints = createConnectionHintStore(db)
  // An installed release takes its files from the folder named after its version below the release
  // root; a checkout uses its own folder, which has to be found there. A null profile is left out
  // of `start` altogether rather than passed on as null.
  const { source, resolvers, joinLive, dispose } = openConnecting({
    ...program,
    db,
    logger,
    dataDir,
    appPath: release ? join(release.root, versionsFolderName, release.version) : readCheckoutFolder()!,
    desktopId,
    remoteDirName,
    start: profile === null ? {} : { profile },
    canPrompt,
    onSocketLost,
    readHints: (hostKey) => hints.read(hostKey, hostKey),
    saveHints: (hostKey, found) => hints.write(hostKey, hostKey, found),
  })
  // Other connection types give undefined, which callers have to handle: the lock client below is
  // then undefined as well.
  const resolverFor = ({ type }: ConnectionConfig) => (type === 'ssh' || type === 'wsl' ? resolvers[type] : undefined)
  const attempts = new ConnectAttempts({
    heldLocks: new HeldUpdateLocks(db),
    // The resolver is looked up for each config, so the lock operations run on the host that the
    // config names and not on one fixed when the attempts were created.
    lockClientFor(config) {
      const resolver = resolverFor(config)
      return resolver && createUpdateLockClient((...operation) => resolver.runUpdateLockOp(...operation))
    },
    describeWindow,
  })
  return {
    resolverFor,
    attempts,
    joinLive,
    availableBuildId: () => source.availableBuildId(),
    // The attempts use the resolvers, so they quit first. Disposing the other way round would take
    // the connections from under attempts that are still running.
    async dispose() {
      await attempts.quit()
      await dispose()
    },
  }
}
