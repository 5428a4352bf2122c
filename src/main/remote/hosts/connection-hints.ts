/*
 * Remembers per host what an earlier connect found out, to speed up the next one. A map loaded
 * once from the settings is the working copy, and `putNewest` writes it back whole after each
 * change. Its insertion order is the order of use, by which the oldest hints are dropped.
 */
import { isPort } from '#common/remote/connection-config.ts'
import { isRecord, recordOf } from '#common/json/read.ts'
import type { ConnectionHints } from '#backend/remote/ssh/links/host-link.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** `identity` tells whether the host is still the same one. */
interface ConnectionHint extends ConnectionHints {
  identity: string
}

export interface ConnectionHintStore {
  read(hostKey: string, identity: string): ConnectionHints
  write(hostKey: string, identity: string, hints: ConnectionHints): void
}

const hintsKey = 'remote.connectionHints'
const maxHints = 50

/** Never fails: a connect only takes longer without hints. */
export function createConnectionHintStore(
  db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>,
): ConnectionHintStore {
  /** The oldest first. */
  const hints = new Map(readHints())

  function readHints(): [string, ConnectionHint][] {
    try {
      const stored = recordOf(db.getSettingParsed(hintsKey)) ?? {}
      // Entries of another shape are dropped one by one, so a single bad one doesn't cost the
      // rest.
      return Object.entries(stored).filter((entry): entry is [string, ConnectionHint] => isHint(entry[1]))
    } catch (err) {
      console.error('[ssh:link] could not read the saved connection hints:', err)
      return []
    }
  }
  function putNewest(hostKey: string, hint: ConnectionHint) {
    // Setting an existing key would keep its old place in the map; deleting it first moves it to
    // the end.
    hints.delete(hostKey)
    hints.set(hostKey, hint)
    // With 51 hints the slice holds one key, the oldest; with 50 or fewer it is empty.
    for (const oldest of [...hints.keys()].slice(0, Math.max(0, hints.size - maxHints))) hints.delete(oldest)
    try {
      db.setSetting(hintsKey, JSON.stringify(Object.fromEntries(hints)))
    } catch (err) {
      console.error('[ssh:link] could not save the connection hints:', err)
    }
  }

  return {
    read(hostKey, identity) {
      const hint = hints.get(hostKey)
      // An unknown host and a changed identity both give no hints.
      if (hint?.identity !== identity) return {}
      // Reading counts as use, but saves only if the host isn't the newest already.
      if ([...hints.keys()].at(-1) !== hostKey) putNewest(hostKey, hint)
      const { identity: _known, ...found } = hint
      return found
    },
    write(hostKey, identity, { windowsTarget, daemonPort }) {
      const stored = hints.get(hostKey)
      const isSame = stored?.identity === identity && stored.windowsTarget === windowsTarget
      // Spares a write to the settings when nothing changed. Otherwise the hint is replaced whole:
      // a port left out now is forgotten.
      if (isSame && stored.daemonPort === daemonPort) return
      putNewest(hostKey, {
        identity,
        ...(windowsTarget !== undefined && { windowsTarget }),
        ...(daemonPort !== undefined && { daemonPort }),
      })
    },
  }
}

const isHint = (value: unknown): value is ConnectionHint =>
  isRecord(value) &&
  typeof value.identity === 'string' &&
  (value.windowsTarget === undefined || typeof value.windowsTarget === 'boolean') &&
  (value.daemonPort === undefined || isPort(value.daemonPort))
