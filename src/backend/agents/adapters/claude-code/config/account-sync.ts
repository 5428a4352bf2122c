import { existsSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { listOf, recordOf, type JsonRecord } from '#common/json/read.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { changeConfig, readJsonObject } from './config-file.ts'

const projectFields = [
  'enabledMcpjsonServers',
  'disabledMcpjsonServers',
  'disabledMcpServers',
  'enableAllProjectMcpServers',
]

const serverNamesOf = (holder: JsonRecord) => Object.keys(recordOf(holder.mcpServers) ?? {})
const saysSomething = (value: unknown) => (Array.isArray(value) ? value.length > 0 : value !== undefined)
export const isWorthCarrying = (project: JsonRecord) =>
  serverNamesOf(project).length > 0 || projectFields.some((field) => saysSomething(project[field]))

/**
 * Copies the MCP servers of `from` into `to`. What an earlier copy brought and `from` has no more goes; servers that
 * the account added itself stay.
 */
function carryServers(from: JsonRecord, to: JsonRecord, carriedEarlier: unknown): void {
  const kept = Object.entries(recordOf(to.mcpServers) ?? {}).filter(
    ([name]) => !listOf(carriedEarlier).includes(name) || serverNamesOf(from).includes(name),
  )
  const servers = { ...Object.fromEntries(kept), ...recordOf(from.mcpServers) }
  if (to.mcpServers !== undefined || Object.keys(servers).length > 0) to.mcpServers = servers
}

/**
 * An account's configuration with the shared one's MCP servers in it. Writes nothing. Null without a shared file, or
 * when the account's is damaged.
 */
export function syncAccountConfig(sharedPath: string, accountPath: string) {
  const shared = resolve(sharedPath) === resolve(accountPath) ? undefined : readJsonObject(sharedPath)
  // A damaged file must not be taken for an empty one: the answer would be written over it.
  const config = existsSync(accountPath) ? readJsonObject(accountPath) : {}
  if (!shared || !config) return null
  const recordPath = join(dirname(accountPath), '.orvane-carried.json')
  const previous = readJsonObject(recordPath) ?? { user: [], projects: {} }
  const before = JSON.stringify(config)
  carryServers(shared, config, previous.user)

  const nextRecord = { user: serverNamesOf(shared), projects: {} as Record<string, string[]> }
  const [sharedProjects, carried] = [recordOf(shared.projects) ?? {}, recordOf(previous.projects) ?? {}]
  for (const key of Object.keys({ ...sharedProjects, ...carried })) {
    const from = recordOf(sharedProjects[key]) ?? {}
    const existing = recordOf(recordOf(config.projects)?.[key])
    if (!isWorthCarrying(from) && !(existing && key in carried)) continue
    const to = existing ?? {}
    carryServers(from, to, carried[key])
    for (const field of projectFields) {
      if (field in from) to[field] = from[field]
      else delete to[field]
    }
    config.projects = { ...recordOf(config.projects), [key]: to }
    // Also without servers: a switch that the shared file no longer has is to go from the account, too.
    if (isWorthCarrying(from)) nextRecord.projects[key] = serverNamesOf(from)
  }
  const recordChanged = !isDeepStrictEqual(nextRecord, previous)
  return { config, configChanged: JSON.stringify(config) !== before, recordPath, nextRecord, recordChanged }
}

/**
 * Brings the shared MCP servers into the account's file. That is read again under its lock, since its program may be
 * running.
 */
export async function carrySharedConfig(sharedPath: string, accountPath: string): Promise<void> {
  let sync = syncAccountConfig(sharedPath, accountPath)
  if (sync?.configChanged) {
    const { outcome } = await changeConfig(accountPath, () => {
      sync = syncAccountConfig(sharedPath, accountPath)
      return sync?.configChanged ? sync.config : undefined
    })
    if (outcome === 'write-failed' || outcome === 'unreadable') throw new Error(`${accountPath}: ${outcome}`)
  }
  if (sync?.recordChanged) await replaceFile(sync.recordPath, JSON.stringify(sync.nextRecord), 0o600)
}
