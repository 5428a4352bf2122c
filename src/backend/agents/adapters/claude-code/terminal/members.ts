/*
 * Gives the terminal side of an agent adapter for the `claude` program. The argument builders turn
 * ids, modes and folders into flags and run nothing themselves. The work on config files, settings
 * and transcripts is left to the imported helpers, which mostly get the caller's `env`, so that
 * one set of members can serve several accounts. No state is kept here: `find` is merely handed on
 * to the lookups of live sessions.
 */
import { join } from 'node:path'
import { recordOf } from '#common/json/read.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { readStatusLine } from '#backend/agents/adapters/hooks/status-line.ts'
import { allowedWorkspaceTools } from '../allowed-tools.ts'
import {
  checkOnboardingNeeded,
  isFolderTrusted,
  markOnboardingComplete,
  trustFolderForClaude,
} from '../config/config-file.ts'
import { readSideLoadPolicy } from '../config/managed-settings.ts'
import { claudeConfigDir } from '../home.ts'
import type { FindProgram } from '#backend/agents/adapters/shared/ask-program.ts'
import { readBoxedLine } from '#backend/agents/adapters/shared/key-focus.ts'
import { findLiveSession, listLiveSessions } from '../program.ts'
import { reporterOf } from '../transcripts/tools/reporters.ts'
import { terminalSettingsArgs } from './settings.ts'
import { nativeHooks } from './hooks.ts'

/** Ctrl+U, written so that a run of it isn't taken for pasted text. It deletes to the start of a line, or one line break. */
const clearLineKey = '\x1b[117;5u'
/**
 * The clear key is sent twice for each of these lines, 2000 times in all, since one press takes a
 * line's text and another the line break before it.
 */
const maxClearedLines = 1000

/**
 * `satisfies` checks the members against the adapter type but keeps their exact types. With
 * `Partial`, a member that is left out is no type error.
 */
export const terminalMembers = (find: FindProgram) =>
  ({
    terminalCommand: 'claude',
    terminalModeArgs: (modeId) => ['--permission-mode', modeId],
    // The id `default` adds no flag, which leaves the choice of model to the program.
    terminalModelArgs: (modelId) => (modelId === 'default' ? [] : ['--model', modelId]),
    terminalConfigArgs: (optionId, value) =>
      optionId === 'effort' && value !== 'default' ? ['--effort', String(value)] : [],
    terminalConfigOptionIds: ['effort'],
    terminalLaunchModelOptionId: 'model',
    terminalSessionIdArgs: (id) => ['--session-id', id],
    terminalResumeArgs: (id) => ['--resume', id],
    terminalInteractiveResumeArgs: () => ['--resume'],
    // Without `newId` the program picks the id of the fork. With ids a and b the result is
    // `--resume a --fork-session --session-id b`.
    terminalForkArgs: (id, newId) => ['--resume', id, '--fork-session', ...(newId ? ['--session-id', newId] : [])],
    // The flag is repeated for each folder: a and b become `--add-dir a --add-dir b`.
    terminalAddDirArgs: (folders) => folders.flatMap((folder) => ['--add-dir', folder]),
    terminalSystemPromptFileArgs: (path) => ['--append-system-prompt-file', path],
    terminalSettingsArgs,
    terminalInitialPrompt: { route: 'typed', qualification: 'verified' },
    terminalKnownDefaults: { model: true, mode: true, config: true },
    terminalStatusLineTellsReady: true,
    terminalClearInput: clearLineKey.repeat(2 * maxClearedLines),
    terminalWakeRoutes: ['helper', 'typed'],
    terminalKeyFocus: readBoxedLine({
      // In its list of agents, a box of the same form starts another one.
      line: /^[❯!](?!\sdescribe a task for a new session)/,
      dialog:
        /\b(enter|esc) to (confirm|continue|select|submit|save|open|use|return|cancel|close|go back)\b|transcript ·/i,
    }),
    terminalWorkspaceMcp: {
      route: 'file',
      // Writes nothing itself. The arguments already name `servers.json` in `dir`, so the caller
      // must store `files` there before the program starts. The token goes into that file and not
      // into the arguments.
      launch({ name, url, token }, { dir }) {
        const server = { type: 'http', url, headers: { Authorization: `Bearer ${token}` } }
        const files = { 'servers.json': JSON.stringify({ mcpServers: { [name]: server } }) }
        // One argument joined by `=`, so that what follows on the command line isn't read as one
        // more tool.
        const allowed = `--allowedTools=${allowedWorkspaceTools.join(',')}`
        return { args: ['--mcp-config', join(dir, 'servers.json'), allowed], files }
      },
    },
    async prepareTerminalEnv(env, logger) {
      // Only the outcome `pending` leads to a write.
      if (checkOnboardingNeeded(env).outcome !== 'pending') return undefined
      const written = await markOnboardingComplete(env)
      // A failed write is logged and not thrown, so it doesn't stop the launch.
      if (written.outcome === 'write-failed') logger.warn('claude onboarding mark not written', written)
      return undefined
    },
    terminalFolderTrusted: isFolderTrusted,
    markFolderTrusted: trustFolderForClaude,
    readSideLoadPolicy: (env) => readSideLoadPolicy({ configDir: claudeConfigDir(env) }),
    backgroundAttach: {
      find: (id, env) => findLiveSession(find, id, env),
      list: (accounts) => listLiveSessions(find, accounts),
      attachArgs: (handle) => ['attach', handle],
    },
    hooks: {
      nativeHooks,
      readStatusLine,
      qmClientId: 'claude-code',
      heldResponses: {
        planProposal: {
          approveModes: [
            { optionId: 'exit-plan-accept-edits', modeId: 'acceptEdits' },
            { optionId: 'exit-plan-default', modeId: 'default' },
            { optionId: 'exit-plan-auto', modeId: 'auto', onlyAfterMode: 'auto' },
            { optionId: 'exit-plan-bypass', modeId: 'bypassPermissions', onlyAfterMode: 'bypassPermissions' },
          ],
        },
        // Uses the same reporters as the transcripts, so a call is described alike in both. Input
        // that is no record counts as an empty one, and `locations` is left out when the reporter
        // gives none.
        previewToolCall({ toolName, toolInput, cwd }) {
          const { title, kind, locations } = reporterOf(toolName).toolUse(recordOf(toolInput) ?? {}, cwd)
          return { title, kind, ...(locations && { locations }) }
        },
        settledInTranscript: true,
        programStatusEndsDialog: true,
      },
    },
  }) satisfies Partial<AgentAdapter>
