import { parseEnvironmentLines } from '#common/agents/custom-agents.ts'
import { isSafeServerName, type McpServerChange, type McpTransport } from '#common/agents/mcp-servers.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { isWebAddress } from '#ui/foundation/links/external-address.ts'

/** A server as text fields hold it. Lists have one entry a line, and maps `NAME=value`. */
export interface ServerFormValues {
  transport: McpTransport
  name: string
  command: string
  args: string
  env: string
  url: string
  headers: string
}

export type ServerField = Exclude<keyof ServerFormValues, 'transport'>

export const emptyServerForm: Omit<ServerFormValues, 'transport'> = {
  name: '',
  command: '',
  args: '',
  env: '',
  url: '',
  headers: '',
}

export const fieldsOf = (transport: McpTransport): ServerField[] =>
  transport === 'stdio' ? ['name', 'command', 'args', 'env'] : ['name', 'url', 'headers']

/** What is wrong with the form. `keeps`: the server exists already, so an empty field keeps its stored value. */
export function checkServerForm(
  { command, env, headers, name, transport, url }: ServerFormValues,
  keeps: boolean,
): Partial<Record<ServerField, PlainMessageKey>> {
  const isMap = (text: string) => parseEnvironmentLines(text).badLines.length === 0
  const problems: [ServerField, boolean, PlainMessageKey][] = [
    ['name', name.trim() === '', 'mcp.manager.form.nameMissing'],
    ['name', !isSafeServerName(name.trim()), 'mcp.manager.form.nameInvalid'],
    ['command', !keeps && command.trim() === '', 'mcp.manager.form.commandMissing'],
    ['env', !isMap(env), 'mcp.manager.form.mapInvalid'],
    ['url', !(keeps && url.trim() === '') && !isWebAddress(url), 'mcp.manager.form.urlInvalid'],
    ['headers', !isMap(headers), 'mcp.manager.form.mapInvalid'],
  ]
  const shown = fieldsOf(transport)
  const found = problems.filter(([field, isWrong]) => isWrong && shown.includes(field))
  // `fromEntries` keeps the last problem of a field, so the reversed list keeps the first.
  return Object.fromEntries(found.toReversed().map(([field, , key]) => [field, key]))
}

/** What was entered; members without any text are left out. */
export function enteredChange({ args, command, env, headers, transport, url }: ServerFormValues): McpServerChange {
  const isFilled = (text: string) => text.trim() !== ''
  const lines = args.split(/\r\n|\r|\n/).map((line) => line.trim())
  if (transport === 'stdio') {
    return {
      transport,
      ...(isFilled(command) && { command: command.trim() }),
      ...(isFilled(args) && { args: lines.filter(isFilled) }),
      ...(isFilled(env) && { env: parseEnvironmentLines(env).env }),
    }
  }
  return {
    transport,
    ...(isFilled(url) && { url: url.trim() }),
    ...(isFilled(headers) && { headers: parseEnvironmentLines(headers).env }),
  }
}
