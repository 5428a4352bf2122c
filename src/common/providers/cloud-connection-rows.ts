/*
 * Builds and reads the rows in which a provider's primary connection stands on top and its other
 * connections hang below as secondaries. Listing chooses the primary and orders the rest by
 * installation. Reading checks untyped data recursively and hands each row down to its
 * secondaries, which take over a missing provider or domain. One unreadable row at any depth makes
 * the whole result undefined, so a partial list can't pass for a complete one.
 */
import { isOptional, isText, hasTexts } from '#common/json/checks.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { connectionBaseUrl, installationOf } from './addresses/base-urls.ts'
import { isSelfHostedProvider } from './provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from './provider-summary.ts'

/** The Jira site or Azure DevOps organization that a personal token was given for. */
export interface TokenResource {
  id: string
  name: string
  url: string
}

export const isTokenResource = (value: unknown): value is TokenResource => hasTexts(value, ['id', 'name', 'url'])

/** A connection as the account cloud lists it. A provider has one top-level row, which is its primary connection. */
export interface CloudConnectionRow {
  tokenId: string
  provider: string
  /** Empty for a public service. */
  domain: string
  type?: string
  accountName?: string
  resource?: TokenResource
  primaryKnown?: false
  /** A secondary that has no domain of its own. */
  domainInherited?: true
  secondaries?: CloudConnectionRow[]
}

/**
 * Each row comes before its secondaries, and still carries them in its own `secondaries`.
 */
export const flattenCloudRows = (rows: readonly CloudConnectionRow[]): CloudConnectionRow[] =>
  rows.flatMap((row) => [row, ...flattenCloudRows(row.secondaries ?? [])])

/** One row for each provider that has connections. */
export function listProviderConnectionGroups(providers: readonly ProviderSummary[]): CloudConnectionRow[] {
  return providers.flatMap(({ id, connections }) => {
    const marked = connections.find(({ primary }) => primary)
    const primary = marked ?? connections[0]
    if (!primary) return []
    const isSelfHosted = isSelfHostedProvider(id)
    const describe = (connection: ProviderConnection): CloudConnectionRow => {
      const { tokenId, type, accountName, baseUrl, domain } = connection
      const address = (isSelfHosted ? connectionBaseUrl(connection) : undefined) ?? baseUrl ?? domain ?? ''
      return { tokenId, provider: id, domain: address, ...(type && { type }), ...(accountName && { accountName }) }
    }
    // Ranks connections within one installation; equal ranks keep their order, because the sort is
    // stable.
    const leads = (connection: ProviderConnection) => (connection === primary ? 2 : connection.primaryForHost ? 1 : 0)
    // The primary goes in first, so its group is the first in the map and `ordered[0]` is the
    // primary, which `slice(1)` below relies on. With `a` and `c` on one server, `c` leading
    // there, and primary `b` on another, the order is `b`, `c`, `a`.
    const groups = Map.groupBy([primary, ...connections.filter((other) => other !== primary)], (connection) =>
      isSelfHosted ? installationOf(id, connection) : id,
    )
    const ordered = [...groups.values()].flatMap((group) => group.toSorted((a, b) => leads(b) - leads(a)))
    const secondaries = ordered.slice(1).map(describe)
    // Without a mark, the first connection only fills the place of the primary, and a self-hosted
    // row says so.
    return { ...describe(primary), ...(isSelfHosted && !marked && { primaryKnown: false as const }), secondaries }
  })
}

/** The account's connections; undefined when any row can't be read. */
export function parseCloudConnectionRows(
  value: unknown,
  parent?: CloudConnectionRow,
): CloudConnectionRow[] | undefined {
  if (!Array.isArray(value)) return undefined
  const rows = value.map((entry) => parseRow(entry, parent))
  return rows.every((row) => row !== undefined) ? rows : undefined
}

function parseRow(entry: unknown, parent: CloudConnectionRow | undefined): CloudConnectionRow | undefined {
  if (!isRecord(entry)) return undefined
  const [tokenId, provider] = [textOf(entry.tokenId), textOf(entry.provider ?? parent?.provider)]
  const ownDomain = entry.domain ?? ''
  // These fields decide whether a row is readable. A malformed `accountName` or `resource` is
  // merely left out below.
  if (!tokenId || !provider || !isText(ownDomain) || !isOptional(entry.type, isText)) return undefined
  const row: CloudConnectionRow = {
    tokenId,
    provider,
    domain: ownDomain || (parent?.domain ?? ''),
    ...(isText(entry.type) && { type: entry.type }),
    ...(isText(entry.accountName) && { accountName: entry.accountName }),
    ...(isTokenResource(entry.resource) && { resource: entry.resource }),
    ...(entry.primaryKnown === false && { primaryKnown: false }),
    ...((entry.domainInherited === true || (parent && !ownDomain)) && { domainInherited: true }),
  }
  if (entry.secondaries === undefined) return row
  // Passing `row` rather than `entry` lets an inherited domain reach deeper levels. A `null` list
  // is unreadable, unlike an absent one.
  const secondaries = parseCloudConnectionRows(entry.secondaries, row)
  return secondaries && { ...row, secondaries }
}
