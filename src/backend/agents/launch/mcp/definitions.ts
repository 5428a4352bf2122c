/*
 * Checks MCP server names and definitions that arrive as `unknown`, and throws an invalid-request
 * error at the first fault. A full definition is rebuilt from the members its transport uses, so
 * stray ones are dropped. A change is merged onto the server's present spec, the merged whole is
 * checked like a new definition, and the result is cut back to the members that were given.
 */
import { isSafeServerName, type McpServerChange, type McpServerSpec } from '#common/agents/mcp-servers.ts'
import { isText } from '#common/json/checks.ts'
import { isRecord } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import { changedSpec } from '#backend/agents/adapters/mcp/mcp-support.ts'

export function validateServerName(name: unknown): string {
  if (!isText(name) || name === '') throw invalidRequest('MCP server name is required')
  if (name.length > 64) throw invalidRequest('MCP server name must be at most 64 characters')
  // The name becomes an argument of the agent's program, which could take a leading `-` for an
  // option.
  if (name.startsWith('-')) throw invalidRequest('MCP server name may not begin with "-"')
  if (!isSafeServerName(name)) {
    throw invalidRequest('MCP server name may only contain letters, digits, ".", "_" and "-"')
  }
  return name
}

export function validateServerDefinition(definition: unknown): McpServerSpec {
  if (!isRecord(definition)) throw invalidRequest('MCP server definition is required')
  const { transport } = definition
  if (transport === 'stdio') {
    const command = trimmed(definition.command)
    const args = definition.args ?? []
    if (!command) throw invalidRequest('A stdio MCP server needs a command')
    if (!Array.isArray(args) || !args.every(isText)) throw invalidRequest('MCP server args must be a list of strings')
    return { transport, command, args, env: textMap(definition.env, 'env') }
  }
  if (transport !== 'http' && transport !== 'sse') throw invalidRequest('Unknown MCP server transport')
  const url = trimmed(definition.url)
  // `URL.parse` gives null for text that is no URL; that ends as an empty protocol and fails the
  // test just as `ftp:` does.
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? '')) {
    throw invalidRequest(`An ${transport} MCP server needs an http(s) URL`)
  }
  return { transport, url, headers: textMap(definition.headers, 'headers') }
}

/**
 * Checks what a definition changes of a server. The result as a whole must be sound; members that the definition leaves
 * out are not sent on.
 */
export function validateServerChange(before: McpServerSpec | undefined, definition: unknown): McpServerChange {
  if (!isRecord(definition)) throw invalidRequest('MCP server definition is required')
  // The empty maps stand in for a new server, or for the map that the present transport doesn't
  // have.
  const known = { env: {}, headers: {}, ...before }
  const given = Object.fromEntries(
    Object.entries(definition)
      .filter(([, value]) => value !== undefined)
      .map(([member, value]) => [
        member,
        member === 'env' || member === 'headers' ? changedMap(known[member], value) : value,
      ]),
  )
  const whole = validateServerDefinition(changedSpec(before, given as McpServerChange))
  // The values come from the checked whole, so a changed command or URL is passed on trimmed.
  const members = Object.entries(whole).filter(([member]) => member in given)
  return Object.fromEntries(members) as McpServerChange
}

/**
 * Changes single entries of a map; an empty value takes one out. The others stay, because whoever changes the map
 * doesn't see them, and they may hold keys that are nowhere else.
 */
function changedMap(before: Record<string, string>, given: unknown): unknown {
  if (!isRecord(given)) return given
  // With `{ A: '1', B: '2' }` before and `{ A: '', C: '3' }` given, `{ B: '2', C: '3' }` remains.
  return Object.fromEntries(Object.entries({ ...before, ...given }).filter(([name]) => given[name] !== ''))
}

const trimmed = (value: unknown) => (isText(value) ? value.trim() : '')

function textMap(value: unknown, field: string): Record<string, string> {
  // A missing or null map counts as empty.
  const map = value ?? {}
  if (isRecord(map) && Object.entries(map).every(([name, text]) => name !== '' && isText(text))) {
    return map as Record<string, string>
  }
  throw invalidRequest(`MCP server ${field} must be a map of strings`)
}
