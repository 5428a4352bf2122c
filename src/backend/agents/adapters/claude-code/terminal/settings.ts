/*
 * Builds the `--settings` argument for a launch in a terminal. The launch's settings are first
 * fitted to the organization's cap, then get the status line and the hooks that wait for the
 * inbox, and are turned into JSON last. The person's own status line is looked up in the settings
 * files, because the one set here takes its place.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { listOf, parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import type { TerminalSettingsLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { claudeConfigDir } from '../home.ts'
import { fitSettingsToCap } from '../modes.ts'
import { commandForBothShells } from './hooks.ts'

/**
 * One day.
 */
const rewakeTimeoutSeconds = 86_400

/**
 * Only `command` is required. A wrong value in another field drops that field and not the whole
 * status line.
 */
const statusLineSchema = z.object({
  command: z.string(),
  type: z.string().optional().catch(undefined),
  padding: z.number().optional().catch(undefined),
  refreshInterval: z.number().optional().catch(undefined),
  hideVimModeIndicator: z.boolean().optional().catch(undefined),
})

export const readStatusLineSettings = (text: string | null) =>
  statusLineSchema.safeParse(recordOf(parseJson(text ?? ''))?.statusLine).data ?? null

/**
 * A file that can't be read counts as one without a status line.
 */
function readText(path: string): string | null {
  try {
    return readOutsideTextSync(path)
  } catch {
    return null
  }
}

/** The status line that the person configured: the last settings file that has one decides. */
export function mergeStatusLineSettings(configDir: string, cwd: string, read = readText) {
  // Later files win: a status line in `settings.local.json` hides one in the config folder.
  const files = [
    join(configDir, 'settings.json'),
    join(cwd, '.claude/settings.json'),
    join(cwd, '.claude/settings.local.json'),
  ]
  return files.map((file) => readStatusLineSettings(read(file))).findLast(Boolean) ?? null
}

export function buildInboxRewakeHook(settings: JsonRecord, command: string): JsonRecord {
  const hook = {
    type: 'command',
    command,
    asyncRewake: true,
    timeout: rewakeTimeoutSeconds,
    rewakeSummary: 'Orvane: new inbox items',
    rewakeMessage: 'Orvane, the app hosting this session, reports new inbox items:',
  }
  // Copies the hooks, so the settings passed in stay as they were. The new entry goes after those
  // an event already has.
  const hooks = { ...recordOf(settings.hooks) }
  for (const event of ['SessionStart', 'Stop', 'StopFailure'])
    hooks[event] = [...listOf(hooks[event]), { hooks: [hook] }]
  return { ...settings, hooks }
}

export function terminalSettingsArgs(launch: TerminalSettingsLaunch): string[] {
  const { statusLineCommand, inboxWaitCommand, orgModeCap, cwd, env } = launch
  let settings = fitSettingsToCap(launch.settings, orgModeCap)
  if (statusLineCommand) {
    const own = mergeStatusLineSettings(claudeConfigDir(env), cwd)
    // The forwarder runs the person's own command, which no shell may read on the way.
    const command = [statusLineCommand, Buffer.from(own?.command ?? '').toString('base64url')].join(' ').trim()
    // Keeps the person's padding and other options, and replaces just the type and the command.
    settings.statusLine = { ...own, type: 'command', command: commandForBothShells(command) }
  }
  if (inboxWaitCommand) settings = buildInboxRewakeHook(settings, commandForBothShells(inboxWaitCommand))
  // Without any settings the flag is left out.
  return Object.keys(settings).length > 0 ? ['--settings', JSON.stringify(settings)] : []
}
