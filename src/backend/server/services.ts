import type { UsageEventData, UsageEventName } from '#contract/usage-events.ts'
import { createAgentLaunching } from '#backend/agents/launch/agent-launching.ts'
import { createSettingsCipher } from '#backend/agents/launch/settings-cipher.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { createSettingsWriter } from '#backend/storage/settings-writer.ts'

/** What the program that runs the back end brings. */
export interface BackendHost {
  /** The profile's own folder. */
  dataDir: string
  logger: ScopedLogger
  /** Seals texts so that only this person on this machine can read them back. */
  secrets: { encrypt(text: string): Buffer; decrypt(sealed: Buffer): string }
  /** Absent: nothing is counted. */
  telemetry?: { track(event: UsageEventName, data: UsageEventData): void }
}

/** What a service gets from the root that builds it. */
export interface ServiceContext extends BackendHost {
  db: AppDatabase
  /** Aborted when the back end shuts down: for jobs that run beside requests. */
  background: AbortSignal
  /** Runs when the back end ends, the latest first. */
  onRelease: (release: () => unknown) => void
}

/**
 * Every service of the back end, built once per data folder, each after those that it uses. Handlers ask for them by
 * these names.
 *
 * To add one, write `createNAME({ db, events, … })` in the folder that owns it, build it here, and name it in the record
 * at the end. What it started (timers, watchers, files) ends through `onRelease`.
 */
export function createServices({ dataDir, logger, secrets, telemetry, db, onRelease }: ServiceContext) {
  const events = new BackendEventEmitter({ logger: logger.child('events') })
  const settingsWriter = createSettingsWriter({ db, events })

  const launching = createAgentLaunching({ db, events, logger, cipher: createSettingsCipher(secrets) })
  launching.customAgents.migrate()
  onRelease(() => launching.installs.dispose())

  return { dataDir, logger, telemetry, db, events, settingsWriter, launching }
}

export type BackendServices = ReturnType<typeof createServices>
