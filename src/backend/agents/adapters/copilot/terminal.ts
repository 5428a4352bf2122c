/*
 * Describes how Copilot is run in a terminal: its arguments, the keys it is sent, how its input
 * line is recognised, and the hooks it reports through. Arguments for launch options come from
 * `optionArgs`, so both ways of launching share one table of flags. `nativeHooks` stages a small
 * plugin that relays events, and `parseNativeHookPayload` turns what arrives into the common form.
 */
import { dirname, join } from 'node:path'
import { recordOf, textOf } from '#common/json/read.ts'
import type { Environment } from '../agent-adapter.ts'
import { convertHookEvent, hookSignal } from '../hooks/convert-hook-event.ts'
import type { AgentHooks } from '../members/hooks.ts'
import type { TerminalMembers } from '../members/terminal.ts'
import { readBoxedLine } from '../shared/key-focus.ts'
import { folderForms } from '../shared/stored-files.ts'
import { markTrustInJsonFile } from '../shared/trust-marks.ts'
import { configPath } from './home.ts'
import { optionArgs, optionFlags } from './options.ts'

/**
 * The events that Copilot reports. `PermissionRequest` isn't among them: it also comes for what the person has allowed
 * for good, and holding it would ask them again.
 */
const reportedEvents = [
  'SessionStart',
  'UserPromptSubmit',
  'PreToolUse',
  'Notification',
  'PostToolUse',
  'PostToolUseFailure',
  'ErrorOccurred',
  'Stop',
  'SessionEnd',
]
const workspaceConfig = 'workspace-server.json'

export const terminalMembers: TerminalMembers = {
  terminalCommand: 'copilot',
  // The ids of modes are addresses that end in the mode's name.
  terminalModeArgs: (modeId) => [`--mode=${modeId.replace(/^.*#/, '').replace(/^agent$/, 'interactive')}`],
  terminalModelArgs: (modelId) => [`--model=${modelId}`],
  // `allow_all` has no entry in `optionFlags`, so a value other than `on` falls through to
  // `optionArgs` and adds no argument.
  terminalConfigArgs: (optionId, value) =>
    optionId === 'allow_all' && value === 'on' ? ['--allow-all'] : optionArgs(optionId, value),
  terminalConfigOptionIds: ['allow_all', ...Object.keys(optionFlags)],
  terminalLaunchModelOptionId: 'model',
  terminalInterruptKeys: ['\x1b', '\x1b'],
  // Ctrl+U stays in its line, and only Backspace joins it to the one above. Hundreds of keys would hold the program up.
  terminalClearInput: `\x15${'\x7f\x15'.repeat(40)}`,
  terminalWakeRoutes: ['typed'],
  terminalReadyBy: 'line',
  terminalKeyFocus: readBoxedLine({
    // The words are for screen readers.
    line: /^([❯!]|Start of Prompt)/,
    dialog: /\b(enter|esc) (to )?(confirm|select|submit|cancel|close)\b|any key close|cancel with esc/i,
  }),
  terminalSessionIdArgs: (id) => [`--session-id=${id}`],
  terminalResumeArgs: (id) => [`--resume=${id}`],
  terminalInteractiveResumeArgs: () => ['--resume'],
  terminalAddDirArgs: (folders) => folders.map((folder) => `--add-dir=${folder}`),
  terminalWorkspaceMcp: {
    route: 'file',
    launch({ name, url, token }, { dir }) {
      // The token goes into the content of a file, and the command line carries just the path
      // after `@`. The key in `files` and the joined path must use the same name.
      const server = { type: 'http', url, headers: { Authorization: `Bearer ${token}` }, tools: ['*'] }
      const files = { [workspaceConfig]: JSON.stringify({ mcpServers: { [name]: server } }) }
      return { args: [`--additional-mcp-config=@${join(dir, workspaceConfig)}`], files }
    },
  },
  markFolderTrusted,
}

function markFolderTrusted(env: Environment, folder: string) {
  const [path] = folderForms(folder)
  // The first form of the folder is the one compared and stored. A list that already holds it
  // gives no change, and a value that isn't a list is replaced by a list of this one folder.
  return markTrustInJsonFile(configPath(env), ({ trustedFolders }) => {
    const trusted: unknown[] = Array.isArray(trustedFolders) ? trustedFolders : []
    return trusted.includes(path) ? undefined : { path: ['trustedFolders'], value: [...trusted, path] }
  })
}

export const hooks: AgentHooks = {
  nativeHooks({ relay }) {
    const entryOf = (event: string) => ({
      type: 'command',
      bash: relay.command(event),
      // PowerShell takes a quoted program for a text unless it is called.
      powershell: `& ${relay.command(event)}`,
    })
    const entries = Object.fromEntries(reportedEvents.map((event) => [event, [entryOf(event)]]))
    // The manifest names `hooks.json` relative to itself, and `--plugin-dir` is the folder of the
    // staged manifest. Both files must therefore be staged under the same `plugin/` folder.
    relay.stageFile('plugin/hooks.json', JSON.stringify({ version: 1, hooks: entries }))
    const manifest = { name: 'orvane', version: '1.0.0', hooks: 'hooks.json' }
    return { args: [`--plugin-dir=${dirname(relay.stageFile('plugin/plugin.json', JSON.stringify(manifest)))}`] }
  },
  parseNativeHookPayload(event) {
    // This notification stands in for the `PermissionRequest` event that isn't subscribed to. Its
    // message takes the place of the tool's name.
    if (event.hookInput.notification_type === 'permission_prompt') {
      return convertHookEvent({ ...event, event: 'PermissionRequest', toolName: textOf(event.hookInput.message) })
    }
    // An error that the program can recover from doesn't end the turn, so it is converted like
    // other events, as is one without a session.
    if (event.event !== 'ErrorOccurred' || !event.sessionId || event.hookInput.recoverable === true)
      return convertHookEvent(event)
    const { name, message } = recordOf(event.hookInput.error) ?? {}
    // An error with the name `Overloaded` and no message gives `Overloaded` for both fields. One
    // without either gives `unknown` twice.
    const hostCode = textOf(name) ?? 'unknown'
    return hookSignal(event, {
      type: 'turn_failure_noted',
      failure: { hostCode, message: textOf(message) ?? hostCode },
    })
  },
  firstHookWithFirstPrompt: true,
}
