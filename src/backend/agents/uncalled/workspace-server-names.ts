import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { parse, type ParseError } from 'jsonc-parser'
import { isSafeServerName } from '#common/agents/mcp-servers.ts'
import { isRecord } from '#common/json/read.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../adapters/agent-adapter.ts'

const maxParentFolders = 32

/** The MCP servers that a workspace and its user declare, in alphabetical order. */
export async function workspaceMcpServerNames(cwd: string, env: Environment): Promise<string[]> {
  const folders = [resolve(cwd)]
  while (folders.length < maxParentFolders && dirname(folders.at(-1)!) !== folders.at(-1)) {
    folders.push(dirname(folders.at(-1)!))
  }
  const files = [
    ...folders.flatMap((folder) => [join(folder, '.mcp.json'), join(folder, '.github/mcp.json')]),
    join(env.COPILOT_HOME || join(env.HOME || env.USERPROFILE || homedir(), '.copilot'), 'mcp-config.json'),
  ]
  const names = await Promise.all(files.map(readServerNames))
  return [...new Set(names.flat())].filter(isSafeServerName).sort()
}

async function readServerNames(path: string): Promise<string[]> {
  const text = await readOutsideText(path).catch(() => '')
  const errors: ParseError[] = []
  const file: unknown = parse(text, errors, { allowTrailingComma: true, disallowComments: true })
  return errors.length === 0 && isRecord(file) && isRecord(file.mcpServers) ? Object.keys(file.mcpServers) : []
}
