/*
 * Tells how Pi is started and steered in a terminal. Most members only turn a choice into command
 * line arguments. Two go further: the workspace launch returns the source of an extension along
 * with the argument that loads it, and marking a folder changes `trust.json` in Pi's own directory
 * under a lock.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Environment } from '../agent-adapter.ts'
import type { TerminalMembers } from '../members/terminal.ts'
import { readBoxedLine } from '../shared/key-focus.ts'
import { markTrustInJsonFile } from '../shared/trust-marks.ts'
import { withLockDirectory } from '../shared/lock-directory.ts'
import { folderForms } from '../shared/stored-files.ts'
import { piAgentDir } from './home.ts'

const workspaceExtension = 'workspace-server.js'

export const terminalMembers: TerminalMembers = {
  terminalCommand: 'pi',
  terminalModelArgs: (modelId) => ['--model', modelId],
  // `thought_level` with `high` gives `--thinking high`; any other option adds no arguments.
  terminalConfigArgs: (optionId, value) => (optionId === 'thought_level' ? ['--thinking', String(value)] : []),
  terminalConfigOptionIds: ['thought_level'],
  terminalLaunchModelOptionId: 'model',
  terminalPromptsByExtension: true,
  terminalWakeRoutes: ['helper', 'typed'],
  // Nothing marks its line, and its pickers lie between the same rules.
  terminalKeyFocus: readBoxedLine({ line: /^(?![^]*cancel$)/, dialog: /\bescape\/ctrl\+c (to )?cancel\b/i }),
  terminalSessionIdArgs: (id) => ['--session-id', id],
  terminalResumeArgs: (id) => ['--session', id],
  terminalInteractiveResumeArgs: () => ['--resume'],
  // Without `newId`, no session id is passed for the fork.
  terminalForkArgs: (id, newId) => ['--fork', id, ...(newId ? ['--session-id', newId] : [])],
  terminalSystemPromptFileArgs: (path) => ['--append-system-prompt', path],
  terminalResumeSystemPrompt: true,
  terminalWorkspaceMcp: {
    route: 'file',
    launch({ name, url, token }, { dir }) {
      const server = { url, headers: { Authorization: `Bearer ${token}` }, exposure: 'direct' }
      // `JSON.stringify` turns the values into literals, so a quote in a name or token doesn't end
      // the string early. With `?.`, the extension does nothing where `registerMcpServer` is
      // absent.
      const source = `export default (pi) => pi.registerMcpServer?.(${JSON.stringify(name)}, ${JSON.stringify(server)})\n`
      // The argument points into `dir`, so the returned source must be there under the same name
      // before Pi starts.
      return { args: ['--extension', join(dir, workspaceExtension)], files: { [workspaceExtension]: source } }
    },
  },
  markFolderTrusted,
}

async function markFolderTrusted(env: Environment, folder: string) {
  const path = join(piAgentDir(env), 'trust.json')
  const [key] = folderForms(folder) as [string]
  // The lock lies in this directory too, so this has to come before it is taken.
  await mkdir(piAgentDir(env), { recursive: true }).catch(() => {})
  // What the person decided in Pi itself stands.
  const mark = () => markTrustInJsonFile(path, (file) => (key in file ? undefined : { path: [key], value: true }))
  // Looking for the key and setting it happen under one lock, so no other holder can write in
  // between.
  return (await withLockDirectory(`${path}.lock`, mark)).result
}
