/*
 * Collects the MCP servers of the plugins that are switched on, joining the switches in the
 * settings with the list of installed plugins and then reading each plugin's folder. A server
 * comes back both as written and with the plugin's folder filled in.
 */
import { join, resolve } from 'node:path'
import { isText } from '#common/json/checks.ts'
import { recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { readJsonObject } from './config-file.ts'

function readServers(path: string): JsonRecord | undefined {
  // Servers may lie under `mcpServers` or form the whole file, so a file without that record is
  // taken as the map itself.
  const file = readJsonObject(path)
  return recordOf(file?.mcpServers) ?? file
}

/**
 * The replacement is a function because `$` sequences in a folder's path would be expanded if it
 * were a plain string.
 */
const resolveAgainst = (folder: string, server: unknown): unknown =>
  JSON.parse(JSON.stringify(server), (_name, value: unknown) =>
    isText(value) ? value.replaceAll('${CLAUDE_PLUGIN_ROOT}', () => folder) : value,
  )

/** The MCP servers that enabled plugins bring. Where several `settings` name a plugin, the last one wins. */
export function pluginMcpServers(configDir: string, settings: readonly JsonRecord[]) {
  const switches = new Map(settings.flatMap(({ enabledPlugins }) => Object.entries(recordOf(enabledPlugins) ?? {})))
  const installed = recordOf(readJsonObject(join(configDir, 'plugins/installed_plugins.json'))?.plugins)
  return [...switches].flatMap(([key, isEnabled]) => {
    // An installed entry may be a list or a single record; of a list, the first element counts.
    const folder = textOf(recordOf([installed?.[key]].flat()[0])?.installPath)
    if (isEnabled !== true || !folder) return []
    const { name, mcpServers } = readJsonObject(join(folder, '.claude-plugin/plugin.json')) ?? {}
    // The manifest's servers are spread last, so they replace servers of the same name in
    // `.mcp.json`.
    const servers = {
      ...readServers(join(folder, '.mcp.json')),
      ...(isText(mcpServers) ? readServers(resolve(folder, mcpServers)) : recordOf(mcpServers)),
    }
    return Object.entries(servers).map(([server, config]) => ({
      name: `plugin:${textOf(name) ?? key.split('@')[0]}:${server}`,
      config,
      resolved: resolveAgainst(folder, config),
    }))
  })
}
