import { isRecent } from '#common/schedules/recent.ts'
import { recordsOf, type JsonRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** An update lock that this installation has taken on a host, and not seen released. */
interface HeldLock {
  configId: string
  owner: string
  /** ISO time. */
  takenAt: string
}

/** Where the locks of one connection are noted, so that a crash leaves none behind. */
export interface LockLedger {
  record(owner: string): void
  forget(owner: string): void
}

const settingKey = 'remote.heldUpdateLocks'
/** After this time a lock has long gone stale on its host. */
const maxAgeMs = 24 * 60 * 60_000

function readHeldLock({ configId, owner, takenAt }: JsonRecord): HeldLock[] {
  if (typeof configId !== 'string' || typeof owner !== 'string' || typeof takenAt !== 'string') return []
  return isRecent(Date.parse(takenAt), maxAgeMs) ? [{ configId, owner, takenAt }] : []
}

export class HeldUpdateLocks {
  readonly #db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  #held: HeldLock[]
  /** Locks of earlier runs, by connection. */
  readonly #orphans = new Map<string, Set<string>>()

  constructor(db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>) {
    this.#db = db
    const stored = recordsOf(db.getSettingParsed(settingKey))
    this.#held = stored.flatMap(readHeldLock)
    if (this.#held.length < stored.length) this.#write()
    for (const { configId, owner } of this.#held) {
      this.#orphans.set(configId, (this.#orphans.get(configId) ?? new Set()).add(owner))
    }
  }

  record(configId: string, owner: string): void {
    this.#held.push({ configId, owner, takenAt: new Date().toISOString() })
    this.#write()
  }

  forget(owner: string): void {
    this.#held = this.#held.filter((held) => held.owner !== owner)
    for (const [configId, owners] of this.#orphans) {
      if (owners.delete(owner) && owners.size === 0) this.#orphans.delete(configId)
    }
    this.#write()
  }

  orphans(configId: string): string[] {
    return [...(this.#orphans.get(configId) ?? [])]
  }

  ledgerFor(configId: string): LockLedger {
    return { record: (owner) => this.record(configId, owner), forget: (owner) => this.forget(owner) }
  }

  #write(): void {
    try {
      this.#db.setSetting(settingKey, JSON.stringify(this.#held))
    } catch (err) {
      console.error(`[update-lock] could not save the held update locks: ${errorMessage(err)}`)
    }
  }
}
