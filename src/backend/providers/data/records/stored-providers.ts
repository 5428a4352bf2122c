/*
 * Reads provider summaries back from stored JSON and joins them with what this device knows.
 * Parsing removes device-only connections, and withDeviceOnlyConnections puts them back from the
 * configured list, so they never come from storage.
 */
import { isListOf, isOptional, isText } from '#common/json/checks.ts'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { isProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'

const textMembers = ['type', 'accountName', 'resourceName', 'resourceId', 'domain', 'baseUrl'] as const

/**
 * The prefix of ids of connections that exist on this device only. They are known even when the account service can't
 * be reached.
 */
const deviceOnlyPrefix = 'orvane-local-'

const isBoolean = (value: unknown) => typeof value === 'boolean'

function parseStoredConnection(value: unknown): ProviderConnection | undefined {
  if (!isRecord(value)) return undefined
  const { tokenId, primary, primaryForHost } = value
  // An empty tokenId is refused, and primary must be present; primaryForHost may be absent but not
  // of another type.
  if (!textOf(tokenId) || !isBoolean(primary) || !isOptional(primaryForHost, isBoolean)) return undefined
  if (!textMembers.every((name) => isOptional(value[name], isText))) return undefined
  const texts = Object.fromEntries(textMembers.map((name) => [name, value[name]]))
  return withoutUndefined({ tokenId, primary, ...texts, primaryForHost }) as ProviderConnection
}

export function parseStoredProvider(value: unknown): ProviderSummary | undefined {
  const { id, name, connected, readTokenIds, connections: list } = recordOf(value) ?? {}
  if (!isProviderId(id) || !isText(name) || name === '' || !isBoolean(connected)) return undefined
  if (!isOptional(readTokenIds, (ids) => isListOf(ids, isText))) return undefined
  if (list === undefined) return { id, name, connected, connections: [] }
  const stored = Array.isArray(list) ? list.map(parseStoredConnection) : undefined
  // A list that is no array ends here too, as does one with a single bad connection. An empty
  // array passes.
  if (!stored?.every((connection) => connection !== undefined)) return undefined
  const connections = stored.filter(({ tokenId }) => !tokenId.startsWith(deviceOnlyPrefix))
  // Ids of connections that were just removed must not remain among those to read with.
  const reading = (readTokenIds as string[] | undefined)?.filter((wanted) =>
    connections.some(({ tokenId }) => tokenId === wanted),
  )
  // A provider stored as connected without any connections stays connected; one that lost all of
  // them to the filter does not.
  return {
    id,
    name,
    connected: connected && (stored.length === 0 || connections.length > 0),
    connections,
    ...(reading && { readTokenIds: reading }),
  }
}

/**
 * Adds the device-only connections to the stored list, which leaves them out. `configured` are those that this device
 * knows.
 */
export function withDeviceOnlyConnections(
  stored: readonly ProviderSummary[],
  configured: readonly ProviderSummary[],
): ProviderSummary[] {
  // The configured list decides which providers appear and in what order, so a provider that is
  // only stored is left out.
  return configured.map((provider) => {
    const seeded = stored.find(({ id }) => id === provider.id)
    const own = provider.connections.filter(({ tokenId }) => tokenId.startsWith(deviceOnlyPrefix))
    const connections = [...(seeded?.connections ?? []), ...own]
    // Stored members override configured ones, except for connections and connected, which are
    // worked out anew.
    return { ...provider, ...seeded, connections, connected: connections.length > 0 }
  })
}

/** Reads the stored list, which has the form `{ providers }`. */
export function parseStoredProviders(value: unknown): ProviderSummary[] | undefined {
  const list = recordOf(value)?.providers
  // A malformed entry is skipped alone; undefined means that there was no list.
  return Array.isArray(list) ? list.flatMap((entry) => parseStoredProvider(entry) ?? []) : undefined
}
