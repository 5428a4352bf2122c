/*
 * Builds a terminal service on a test installation and can replace it by a successor on the same
 * database, events and logger, as a restarted back end would find them.
 */
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createStoredPlaces } from '#backend/agents/sessions/manager/ports/stored-places.ts'
import { createTestInstallation } from '#backend/terminals/orbiter-host/testing/test-installation.ts'
import { createTerminalService, type TerminalService, type TerminalServiceOptions } from '../terminal-service.ts'

/** For tests: the terminals of one data folder, over several back ends. */
export function createTestTerminals(options: Partial<TerminalServiceOptions> = {}) {
  const rig = createTestInstallation()
  const { db, installation } = rig
  const { logger, lines } = createRecordingLogger()
  const events = new BackendEventEmitter()
  // Given options come last and so win over the defaults, in each service that is built.
  const build = () =>
    createTerminalService({
      track() {},
      localProcesses: { onSpawned() {}, onTerminated() {} },
      db,
      events,
      logger,
      orbiters: installation,
      profileId: installation.installId,
      places: createStoredPlaces(db),
      ...options,
    })
  let service = build()
  return {
    rig,
    db,
    events,
    lines,
    // A getter, because `restart` swaps the service; a reference taken earlier stays with the
    // disposed one.
    get service(): TerminalService {
      return service
    },
    /** Ends the back end and starts the next one. */
    async restart() {
      // The old service must let go of its terminals before the next one recovers them.
      await service.disposeTerminals()
      service = build()
      await service.recover()
      return service
    },
    async [Symbol.asyncDispose]() {
      // The service goes first, since it still works with the rig's database and Orbiters.
      await service.disposeTerminals()
      await rig[Symbol.asyncDispose]()
    },
  }
}
