import { existsSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { recordOf } from '#common/json/read.ts'
import { readConnectionConfig, type ConnectionConfig } from '#common/remote/connection-config.ts'
import { savedConnectionsKey } from '#common/settings/profile-seed.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { isGeneratedKeyPath } from './keys/generated-keys.ts'

/** The connections that the person saved, in the person's order. */
export interface SavedConfigs {
  getSaved(): ConnectionConfig[]
  save(config: ConnectionConfig): void
  /** Removes a connection, and answers what was there. */
  remove(id: string): ConnectionConfig | undefined
  /** Connections whose key of ours is gone sign in without it again. Answers their ids. */
  pruneStaleWizardIdentities(): Promise<string[]>
}

export interface SavedConfigsOptions {
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>
  home: string
  /** The saved connections are other ones now. */
  onChanged: () => void
}

export function createSavedConfigs({ db, home, onChanged }: SavedConfigsOptions): SavedConfigs {
  /**
   * The connections as they are stored: a newer version may have saved what this one can't read, and must find it
   * again.
   */
  const readEntries = (): unknown[] => {
    const stored = db.getSettingParsed(savedConnectionsKey)
    return Array.isArray(stored) ? stored : []
  }
  const writeEntries = (entries: readonly unknown[]) => {
    db.setSetting(savedConnectionsKey, JSON.stringify(entries))
    onChanged()
  }
  const getSaved = () => readEntries().flatMap((entry) => readConnectionConfig(entry) ?? [])

  return {
    getSaved,
    save(config) {
      const entries = readEntries()
      const index = entries.findIndex((entry) => recordOf(entry)?.id === config.id)
      writeEntries(index === -1 ? [...entries, config] : entries.with(index, config))
    },
    remove(id) {
      const removed = getSaved().find((config) => config.id === id)
      writeEntries(readEntries().filter((entry) => recordOf(entry)?.id !== id))
      return removed
    },
    async pruneStaleWizardIdentities() {
      const paths = new Set(getSaved().map(({ sshIdentityFile }) => sshIdentityFile))
      const stale = new Set<string>()
      await Promise.all(
        [...paths].map(async (path) => {
          if (path && isGeneratedKeyPath(path, home) && (await isGone(path))) stale.add(path)
        }),
      )
      const isStale = ({ sshIdentityFile: path }: ConnectionConfig) => !!path && stale.has(path) && !existsSync(path)
      const changed = getSaved().filter(isStale)
      if (changed.length === 0) return []
      const without = new Map(changed.map(({ sshIdentityFile: _gone, ...config }) => [config.id, config]))
      writeEntries(readEntries().map((entry) => without.get(String(recordOf(entry)?.id)) ?? entry))
      return changed.map(({ id }) => id)
    },
  }
}

/** A folder that can't be read now, as on a drive that is away, says nothing. */
const isGone = (path: string) => access(path).then(() => false, isMissing)
