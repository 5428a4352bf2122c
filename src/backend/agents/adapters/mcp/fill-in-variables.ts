import type { McpServerSpec } from '#common/agents/mcp-servers.ts'
import type { Environment } from '../agent-adapter.ts'
import { homeOf } from '../shared/stored-files.ts'

const reference = /\$\{(?:env:)?(?<name>\w+)(?::-(?<otherwise>[^}]*))?\}|\{env:(?<bare>\w+)\}/g

/**
 * Replaces variables in a server's settings by their values, as the agent's program does before it starts or calls the
 * server. Configurations name variables of the environment so that they hold no secrets, so the result must not be
 * shown or written back.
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
