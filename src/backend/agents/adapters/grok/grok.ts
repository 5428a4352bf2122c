/*
 * Puts together the adapter through which Grok is launched, as a chat over stdio or in a terminal,
 * and its logins, settings and conversations are found. The behaviour comes mostly from the
 * neighbouring modules; what stands here is the wiring, the command-line flags and the table of
 * modes. That table feeds both the levels and the terminal's catalog, so the two can't drift
 * apart. The host is asked only for the program and for an account's environment.
 */
import { join } from 'node:path'
import type { AdapterHost } from '../adapter-host.ts'
import type { AgentAdapter } from '../agent-adapter.ts'
import { createTomlMcpSupport } from '../mcp/toml-mcp-support.ts'
import { levelsOfModes } from '../shared/mode-levels.ts'
import { npmPackageMembers } from '../shared/npm-package.ts'
import { markFolderTrusted, readFolderTrust } from './folder-trust.ts'
import { configPath, grokHome, grokId as id } from './home.ts'
import { keyFocus } from './key-focus.ts'
import { notifications } from './notifications.ts'
import { requests } from './requests.ts'
import { signInMembers } from './sign-in.ts'
import { clickStop } from './stop-button.ts'
import {
  findExternalSession,
  listExternalSessions,
  listExternalSessionsShallow,
  locateSession,
} from './stored-conversations.ts'
import { grokConversations } from './translate-line.ts'
import { readTurnFailure } from './turn-failures.ts'

/**
 * The `id` goes to Grok unchanged as `--permission-mode`. The `level` is used for `modeLevels`
 * alone and is left out of the catalog.
 */
const terminalModes = [
  { id: 'default', name: 'Ask', level: 'ask' },
  { id: 'acceptEdits', name: 'Accept edits', level: 'edit' },
  { id: 'auto', name: 'Auto', level: 'auto' },
  { id: 'bypassPermissions', name: 'Always approve', level: 'full' },
] as const

/** Grok takes hooks and MCP servers only from its home or the project: a terminal follows its output, and has no workspace tools. */
export function createGrokAdapter(host: AdapterHost): AgentAdapter {
  // The sign-in members get a callback that reads `adapter`, which has no value until this literal
  // is complete. That works because they call it only when they need the program, not while they
  // are being built.
  const adapter: AgentAdapter = {
    id,
    name: 'Grok',
    command: 'grok',
    args: [],
    // A chat offers no modes. It still asks where the session's terminal does, whatever the person's own settings allow.
    acpLaunchConfigArgs: ({ modeId }) => [
      ...(modeId && modeId !== 'bypassPermissions' ? ['--permission-mode=default'] : []),
      'agent',
      'stdio',
    ],
    acpExtensions: { notifications, requests },
    acpClientMeta: { 'x.ai/folderTrust': { interactive: true } },
    fixedLevel: 'ask',
    modeLevels: { launchAs: {}, modes: {}, terminal: levelsOfModes(terminalModes) },

    ...signInMembers(() => host.resolveProgram(adapter)),
    ...npmPackageMembers('@xai-official/grok'),
    updateArgs: ['update'],

    supportsMultiAccount: true,
    supportsSharedHistory: true,
    homeLayout: {
      configDir: grokHome,
      // `grokHome` looks at this variable first, so the paths built on it follow the account.
      envFor: (folder) => ({ GROK_HOME: folder }),
      sharedEntries: [
        { name: 'config.toml', kind: 'file' },
        { name: 'AGENTS.md', kind: 'file' },
        ...['agents', 'hooks', 'rules', 'skills'].map((name) => ({ name, kind: 'dir' }) as const),
      ],
      historyEntries: ['sessions'],
      loginVariables: ['XAI_API_KEY'],
    },
    externalTranscripts: {
      ...grokConversations,
      // The account picks the home that is searched. The folder only says where to look first.
      locate: (sessionId, folder, accountId) => locateSession(sessionId, host.accountEnv(id, accountId), folder),
      readTurnFailure,
    },
    listExternalSessions,
    listExternalSessionsShallow,
    findExternalSession,

    terminalCommand: 'grok',
    terminalCatalog: { availableModes: terminalModes.map(({ id, name }) => ({ id, name })), currentModeId: null },
    terminalModeArgs: (modeId) => [`--permission-mode=${modeId}`],
    terminalModelArgs: (modelId) => [`--model=${modelId}`],
    // An option with another id gives no arguments, so its value doesn't reach the command line.
    terminalConfigArgs: (optionId, value) => (optionId === 'reasoning_effort' ? [`--reasoning-effort=${value}`] : []),
    terminalConfigOptionIds: ['reasoning_effort'],
    terminalLaunchModelOptionId: 'model',
    terminalStopClick: clickStop,
    // Ctrl+C empties the whole box, but would quit the program if nothing stood there.
    terminalClearInput: 'x\x03',
    terminalKeyFocus: keyFocus,
    redrawsDialogs: true,
    terminalSessionIdArgs: (sessionId) => ['--session-id', sessionId],
    terminalResumeArgs: (sessionId) => ['--resume', sessionId],
    // A fork resumes the old conversation under another id. Without `newId`, no id is passed for
    // it.
    terminalForkArgs: (sessionId, newId) => [
      '--resume',
      sessionId,
      '--fork-session',
      ...(newId ? ['--session-id', newId] : []),
    ],
    // No answer and an unreadable file both give undefined, which counts as not trusted here.
    terminalFolderTrusted: (env, folder) => readFolderTrust(env, folder) === true,
    markFolderTrusted,
    mcp: createTomlMcpSupport({
      user: configPath,
      project: ({ cwd }) => join(cwd, '.grok', 'config.toml'),
      headersKey: 'headers',
    }),
  }
  return adapter
}
