import type { McpServerSpec } from '#common/agents/mcp-servers.ts'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

const reference = /\$\{(?:env:)?(?<name>\w+)(?::-(?<otherwise>[^}]*))?\}|\{env:(?<bare>\w+)\}/g

/**
 * The server as the agent's program starts or calls it: configurations name variables of its environment, so that they
 * hold no secrets, and some the folder that the program works in. What is filled in must not be shown or written back.
 */
export function fillInVariables(spec: McpServerSpec, env: Environment, folder: string): McpServerSpec {
  const values: Environment = { userHome: homeOf(env), workspaceFolder: folder, ...env }
  const fill = (text: string) =>
    text.replace(reference, (whole, ...rest) => {
      const { name, otherwise, bare } = rest.at(-1) as Record<string, string | undefined>
      return values[name ?? bare ?? ''] ?? otherwise ?? whole
    })
  const fillAll = (texts: Record<string, string>) =>
    Object.fromEntries(Object.entries(texts).map(([name, text]) => [name, fill(text)]))
  if (spec.transport !== 'stdio') return { ...spec, url: fill(spec.url), headers: fillAll(spec.headers) }
  return { ...spec, command: fill(spec.command), args: spec.args.map(fill), env: fillAll(spec.env) }
}
