import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isCount } from '#common/json/checks.ts'
import { recordOf } from '#common/json/read.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { connectionKinds } from '#common/remote/connection-kinds.ts'
import {
  onboardingKeys,
  readWelcomeState,
  writeWelcomeState,
  type SettingRow,
  type WelcomeState,
} from '#common/settings/welcome-state.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { BackendRoot } from '#backend/server/backend-root.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { callServer } from './call-server.ts'

/** A server's answer to what this computer has shown its person. */
interface MergeAnswer {
  daemonId: string
  projectionAccepted: boolean
  /** The state that the server had itself. */
  legacyProjection: WelcomeState
}

type Context = Pick<BackendRoot, 'db' | 'settingsWriter'>

const requestMs = 3_000
const standardDebounceMs = 100
/** The setting with the time when each server's state was taken over. */
const appliedKey = 'remote.appliedWelcomeStates'
const maxApplied = 500
const daemonIdPattern = /^[\w-]{8,64}$/

const takesPart = ({ config }: RemoteBinding) => connectionKinds[config.type].hostAccess !== 'none'

async function mergeWelcomeStateOnServer(
  binding: RemoteBinding,
  settings: readonly SettingRow[],
): Promise<MergeAnswer> {
  const args = [readWelcomeState(settings)]
  const response = await callServer(binding, 'app.mergeOnboardingHostProjection', args, requestMs)
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`projection merge failed: ${response.status}`)
  }
  const { daemonId, projectionAccepted, legacyProjection } = recordOf(await response.json()) ?? {}
  if (typeof daemonId !== 'string' || !daemonIdPattern.test(daemonId) || typeof projectionAccepted !== 'boolean')
    throw new Error('projection merge returned invalid state')
  return { daemonId, projectionAccepted, legacyProjection: normalize(legacyProjection) }
}

/** Keeps only what a welcome state can hold, whoever sent it. */
function normalize(value: unknown): WelcomeState {
  const { welcomedAt, guideSuppressions, toolbarSetupHidden } = recordOf(value) ?? {}
  const guides = Object.entries(recordOf(guideSuppressions) ?? {}).flatMap(([guide, entry]) => {
    const { at, revision } = recordOf(entry) ?? {}
    const isWhole = typeof at === 'number' && at > 0 && typeof revision === 'number' && Number.isFinite(revision)
    return isWhole ? [[guide, { at, revision }] as const] : []
  })
  return {
    ...(typeof welcomedAt === 'number' && welcomedAt > 0 && { welcomedAt }),
    guideSuppressions: Object.fromEntries(guides),
    ...(toolbarSetupHidden === true && { toolbarSetupHidden }),
  }
}

/** Answers whether the server has it now. Never fails. */
async function pushWelcomeState(binding: RemoteBinding, settings: readonly SettingRow[], log: ScopedLogger) {
  try {
    const { projectionAccepted } = await mergeWelcomeStateOnServer(binding, settings)
    log.debug(projectionAccepted ? 'projection updated' : 'projection skipped for unsupported stored schema')
    return projectionAccepted
  } catch (err) {
    log.warn('projection failed', { err })
    return false
  }
}

/** Once for each server. Answers whether a setting of this computer changed. */
export function applyLegacyProjection(daemonId: string, { settingsWriter }: Context, legacy: WelcomeState): boolean {
  return settingsWriter.update(
    (db) => {
      const applied = readApplied(db.getSettingParsed(appliedKey))
      if (applied.has(daemonId) || applied.size >= maxApplied) return false
      const rows = db.getSettings()
      const known = new Map(rows.map(({ key, value }) => [key, value]))
      const changed = writeWelcomeState(rows, legacy).filter(
        ({ key, value }) => onboardingKeys.includes(key) && known.get(key) !== value,
      )
      for (const { key, value } of changed) db.setSetting(key, value)
      db.setSetting(appliedKey, JSON.stringify(Object.fromEntries(applied.set(daemonId, Date.now()))))
      return changed.length > 0
    },
    (hasChanged) => hasChanged,
  )
}

function readApplied(stored: unknown): Map<string, number> {
  const entries = Object.entries(recordOf(stored) ?? {}).filter(
    (entry): entry is [string, number] => daemonIdPattern.test(entry[0]) && isCount(entry[1]),
  )
  return new Map(entries.slice(0, maxApplied))
}

/** Keeps newcomers' guides from showing again on each machine that the person works on. */
export function createWelcomeSync(context: Context, logger: ScopedLogger) {
  const log = logger.child('remote-onboarding')
  /** Runs one exchange for each server at a time. */
  const queue = createKeyedQueue()

  return {
    /** Answers whether the server has the merged state. */
    syncConnectionWelcomeState(binding: RemoteBinding): Promise<boolean> {
      if (!takesPart(binding)) return Promise.resolve(false)
      return queue.run(binding.baseUrl, async () => {
        try {
          let answer = await mergeWelcomeStateOnServer(binding, context.db.getSettings())
          if (applyLegacyProjection(answer.daemonId, context, answer.legacyProjection))
            answer = await mergeWelcomeStateOnServer(binding, context.db.getSettings())
          const { projectionAccepted } = answer
          log.debug(
            projectionAccepted ? 'connection sync complete' : 'connection sync preserved unsupported stored schema',
          )
          return projectionAccepted
        } catch (err) {
          log.warn('connection sync failed', { err })
          return false
        }
      })
    },

    /** Answers how to end it. */
    syncSettingsToRemotes(
      events: Pick<BackendEventEmitter, 'on' | 'off'>,
      bindings: () => readonly RemoteBinding[],
      debounceMs = standardDebounceMs,
    ): () => void {
      let last = JSON.stringify(readWelcomeState(context.db.getSettings()))
      let timer: NodeJS.Timeout | undefined
      const follow = (rows: readonly SettingRow[]) => {
        const state = JSON.stringify(readWelcomeState(rows))
        if (state === last) return
        last = state
        clearTimeout(timer)
        timer = setTimeout(() => {
          const servers = new Map(
            bindings()
              .filter(takesPart)
              .map((binding) => [binding.token, binding]),
          )
          for (const binding of servers.values()) void pushWelcomeState(binding, rows, log)
        }, debounceMs).unref()
      }
      events.on('settings-changed', follow)
      return () => {
        events.off('settings-changed', follow)
        clearTimeout(timer)
      }
    },

    /** Tells the server by which name this desktop knows it, for links that lead back here. */
    async reportLinkHost(binding: RemoteBinding): Promise<void> {
      const host = linkHostOf(binding.config)
      if (!host) return
      try {
        const response = await callServer(binding, 'app.reportDesktopLinkHost', [host], requestMs)
        await response.body?.cancel()
        if (!response.ok) throw new Error(`link host report failed: ${response.status}`)
      } catch (err) {
        logger.child('remote-link-host').debug('link host report skipped', { configId: binding.config.id, err })
      }
    },
  }
}

/** The name of a machine in the form that links use. */
export function linkHostOf({ type, sshHost, sshUser, sshPort, wslDistro }: ConnectionConfig): string | undefined {
  if (type === 'wsl') return wslDistro && `wsl+${wslDistro}`
  if (type !== 'ssh' || !sshHost) return undefined
  const address = sshHost.includes(':') ? `[${sshHost}]` : sshHost
  return `ssh-remote+${sshUser ? `${sshUser}@` : ''}${address}${sshPort === undefined ? '' : `:${sshPort}`}`
}
