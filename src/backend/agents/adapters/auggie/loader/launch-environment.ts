import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { ProgramLaunch, TerminalEnvLaunch } from '#backend/agents/adapters/members/terminal.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { serversToBringAlong } from '../mcp-servers.ts'
import type { SupportedBuild } from './builds.ts'
import { resolveProcessIdentity } from './identify-build.ts'
import { loaderOption } from './loader-source.ts'

export const mcpConfigVariable = 'ORVANE_AUGGIE_MCP_CONFIG_SECRET'

/**
 * Variables that decide which account, data and code the program uses. Native hooks were prepared for their values, so
 * a launch with others gets none.
 */
const identifyingVariables = [
  'HOME',
  'XDG_DATA_HOME',
  'LOCALAPPDATA',
  'USERPROFILE',
  'HOMEDRIVE',
  'HOMEPATH',
  'NODE_OPTIONS',
  'ORVANE_AUGGIE_NATIVE_HOOK_SECRET',
]

/** The environment with the loader switched on. The loader deletes every variable that begins `ORVANE_AUGGIE_`. */
export function withLoader(
  given: Environment,
  logger: ScopedLogger,
  launch: TerminalEnvLaunch & { ephemeralProbe?: boolean },
  builds: readonly SupportedBuild[],
): Environment {
  const { nativeHooks, hookProcessIdentity: identity, cwd } = launch
  const isForwarded = 'ORVANE_HOST_FORWARD_ENV' in given
  const baseOptions = isForwarded ? '' : (given.NODE_OPTIONS ?? '')
  const provenEntry = textOf(recordOf(parseJson(identity?.originalLaunchProof ?? ''))?.entry)
  const env: Environment = {
    ...given,
    NODE_OPTIONS: `${baseOptions} ${loaderOption(builds, provenEntry)}`.trim(),
    ORVANE_AUGGIE_BASE_NODE_OPTIONS: baseOptions,
    ...(nativeHooks && { ORVANE_AUGGIE_NATIVE_HOOK_SECRET: JSON.stringify(nativeHooks) }),
    ...(launch.ephemeralProbe && { ORVANE_AUGGIE_MCP_PROBE: '1' }),
  }
  logger.info('auggie-acp-mcp-compatibility-loader-enabled', {
    builds: builds.map(({ version, sha256 }) => ({ version, sha256 })),
  })
  if (!nativeHooks || !identity || isForwarded) return env
  const prepared = { ...env }
  const matches = (started: ProgramLaunch) =>
    started.cwd === cwd &&
    identifyingVariables.every((name) => started.env[name] === prepared[name]) &&
    JSON.stringify(resolveProcessIdentity(started, builds)) === JSON.stringify(identity)
  launch.onHookProcessIdentity({ matches })
  return env
}

/** In a terminal, the loader brings the MCP servers too. */
export function withTerminalLoader(
  given: Environment,
  logger: ScopedLogger,
  launch: TerminalEnvLaunch,
  builds: readonly SupportedBuild[],
): Environment {
  const servers = parseJson(given[mcpConfigVariable] ?? '[]')
  if (!Array.isArray(servers)) throw new Error('Invalid Auggie terminal MCP launch configuration')
  const own = Object.entries(serversToBringAlong({ cwd: launch.cwd, env: given })).map(([name, definition]) => ({
    ...recordOf(definition),
    name,
  }))
  return withLoader({ ...given, [mcpConfigVariable]: JSON.stringify([...servers, ...own]) }, logger, launch, builds)
}
