import { join } from 'node:path'
import { parseJson, recordOf, recordsOf, textOf } from '#common/json/read.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import type { ProgramLaunch, TerminalMembers } from '../members/terminal.ts'
import { listLegacyCopies } from './history/listing.ts'
import { supportedBuilds } from './loader/builds.ts'
import { mcpConfigVariable } from './loader/launch-environment.ts'
import { serversToBringAlong } from './mcp-servers.ts'
import { checkEffort, effortArgs, effortOptionId } from './models.ts'
import { readBoxedLine } from '../shared/key-focus.ts'
import { classifyVersion, dataFolderEnv, dataFolderOf, stableVersionOf } from './program.ts'

const listingTimeoutMs = 15_000

/**
 * Tools that ask mode denies by name. In its own interface, the program accepts `--ask` alone, and then changes files
 * and runs commands all the same.
 */
const toolsThatChange = ['save-file', 'str-replace-editor', 'apply_patch', 'remove-files', 'launch-process']
const askArgs = ['--ask', ...toolsThatChange.flatMap((tool) => ['--permission', `${tool}:deny`])]

/** The terminal members for the older family of versions; `terminalVersionGate` has the newer one's. */
export const terminalMembers = {
  terminalCommand: 'auggie',
  terminalModeArgs: (modeId) => (modeId === 'ask' ? askArgs : []),
  terminalModelArgs: (modelId) => ['--model', modelId],
  terminalConfigArgs: (optionId, value) => (optionId === effortOptionId ? effortArgs(checkEffort(value)) : []),
  terminalConfigOptionIds: [effortOptionId],
  terminalLaunchModelOptionId: 'model',
  terminalKnownDefaults: { mode: true },
  terminalPromptFileArgs: (path) => ['--instruction-file', path],
  terminalResumeArgs: (id) => ['--resume', id],
  terminalInteractiveResumeArgs: () => ['--resume'],
  terminalListSessionIds: async ({ env, cwd }) =>
    (await listLegacyCopies(dataFolderOf(env), { cwd })).map(({ sessionId }) => sessionId),
  terminalAddDirArgs: (folders) => folders.flatMap((folder) => ['--add-workspace', folder]),
  terminalSystemPromptFileArgs: (path) => ['--rules', path],
  terminalResumeSystemPrompt: true,
  terminalWorkspaceMcp: {
    route: 'file',
    launch: ({ name, stdio }, { dir, env, cwd }) => ({
      args: ['--mcp-config', join(dir, 'mcp.json')],
      files: { 'mcp.json': JSON.stringify({ mcpServers: { ...serversToBringAlong({ cwd, env }), [name]: stdio } }) },
    }),
  },
  // Auggie's first-run tips swallow what is typed, and whether to index a folder is the person's to answer.
  terminalKeyFocus: readBoxedLine({ line: /^[›/#!]/, dialog: /\besc\]? (to )?(skip|cancel)\b|\[A\]llow \[D\]eny/i }),
  terminalShownFailure: readShownFailure,
  // No hook tells of its questions.
  redrawsDialogs: true,
  // On a busy machine it falls silent before it has drawn its line.
  terminalReadyBy: 'line',
  terminalVersionGate,
} satisfies TerminalMembers

/**
 * The error that the program shows at the end of its screen. It indents answers, so no other text can look like an
 * error.
 */
function readShownFailure(screen: readonly string[]): string | undefined {
  const isRule = (line: string) => line.startsWith('────────')
  const above = screen.slice(0, screen.findLastIndex(isRule))
  const said = above.slice(0, above.findLastIndex(isRule)).join('\n')
  const [, reason] = /(?:^|\n)API Error: ((?:(?!\nAPI Error: )[^])+?)\n\s+⎿ Request ID: [\w-]+\s*$/.exec(said) ?? []
  return reason?.replace(/\s+/g, ' ').replace(/^"(.*)"$/, '$1')
}

const ofVersion121 = {
  terminalListSessionIds: listSessionIds,
  terminalPromptFileArgs: (path) => [`@${path}`],
  terminalInitialPrompt: { route: 'file', qualification: 'verified' },
  terminalSystemPromptFileArgs: (path) => ['--rule', path],
  terminalResumeArgs: (id) => ['--session', id],
} satisfies TerminalMembers

const throughLoader: TerminalMembers['terminalWorkspaceMcp'] = {
  route: 'env',
  launch: ({ name, stdio }) => ({ env: { [mcpConfigVariable]: JSON.stringify([{ name, ...stdio }]) } }),
}

function terminalVersionGate(version: string | null): Partial<TerminalMembers> {
  const versionClass = classifyVersion(version)
  if (versionClass === 'legacy') return {}
  const hasLoader = supportedBuilds.some((build) => build.version === stableVersionOf(version)?.join('.'))
  const ofNewerFamilies = {
    terminalModeArgs: undefined,
    terminalKnownDefaults: undefined,
    terminalResumeSystemPrompt: undefined,
    terminalReadyBy: undefined,
    terminalShownFailure: undefined,
    terminalWorkspaceMcp: hasLoader ? throughLoader : undefined,
  }
  if (versionClass === '1.2.1') return { ...ofNewerFamilies, ...ofVersion121 }
  return {
    ...ofNewerFamilies,
    ...Object.fromEntries(Object.keys(ofVersion121).map((member) => [member, undefined])),
    terminalInteractiveResumeArgs: undefined,
    terminalAddDirArgs: undefined,
    terminalModelArgs: undefined,
    terminalConfigArgs: () => [],
  }
}

async function listSessionIds({ command, args, cwd, env }: ProgramLaunch): Promise<string[] | undefined> {
  const listArgs = [...args, 'session', 'list', '--json', '--limit', '2147483647']
  const run = await runExecFile(command, listArgs, listingTimeoutMs, {
    cwd,
    env: { ...env, ...dataFolderEnv(dataFolderOf(env)) },
  })
  const answer = run.exitCode === 0 ? parseJson(run.stdout) : undefined
  const sessions = recordOf(answer)?.sessions ?? answer
  return Array.isArray(sessions)
    ? recordsOf(sessions).flatMap(({ sessionId, id }) => textOf(sessionId) ?? textOf(id) ?? [])
    : undefined
}
