/*
 * Gathers the settings that an administrator may have placed on the computer and reduces them to
 * what Orvane may bring to a launch. Depending on the platform, texts come from the configuration
 * folder, macOS preference files, the Windows registry and a managed folder, and `readSource`
 * turns each into settings, an unreadable mark or nothing. Files within the managed folder
 * override one another, but separate sources only add prohibitions. The unreadable mark has to
 * survive every step, because the final policy treats it as a refusal.
 */
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { claudeConfigDir } from '../home.ts'

/**
 * Exactly one of `settings` and `unreadable` is set. The optional undefined members let code
 * destructure both without narrowing first.
 */
type ManagedSource =
  | { label: string; settings: JsonRecord; unreadable?: undefined }
  | { label: string; settings?: undefined; unreadable: true }

/** Reads a file or setting by its label. Answers undefined for what is absent, and fails for what cannot be read. */
type ReadText = (label: string) => Promise<string | undefined>

/**
 * Every field has a default in `collectManagedSources`, so callers override just what they need.
 */
export interface ManagedOptions {
  platform?: NodeJS.Platform
  /**
   * Null skips the managed folder, whereas undefined takes the platform's default.
   */
  managedDir?: string | null
  configDir?: string
  plistPaths?: readonly string[]
  readPlist?: ReadText
  readRegistry?: ReadText
}

/**
 * Marks a registry value that was found but isn't text. Read through `readSource`, it ends as
 * unreadable like any other failure.
 */
export class MalformedPolicyContent extends Error {
  override name = 'MalformedPolicyContent'
}

/**
 * `mergeSources` copies these and the plugin option, nothing else, so a new switch must be added
 * here to survive the merge.
 */
const switches = ['disableSideloadFlags', 'allowManagedHooksOnly', 'disableAllHooks'] as const
const policyPlugin = 'sec-default@builtin'
/**
 * The order matters: `collectManagedSources` takes the first as the machine's key and the second
 * as the user's.
 */
const registryKeys = ['HKLM', 'HKCU'].map((hive) => `${hive}\\SOFTWARE\\Policies\\ClaudeCode`)
/**
 * Limits each run of `plutil` or `reg.exe` separately, not the whole collection.
 */
const readTimeoutMs = 5000
export const managedDirs: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/Application Support/ClaudeCode',
  win32: 'C:\\Program Files\\ClaudeCode',
}

/**
 * A function, so that `userInfo()`, which can throw for a user without an account entry, runs only
 * on macOS and without given paths.
 */
const managedPlists = () =>
  [userInfo().username, ''].map((user) => join('/Library/Managed Preferences', user, 'com.anthropic.claudecode.plist'))
/**
 * Answers the raw value, which need not be a boolean, or undefined when a level on the way is
 * missing.
 */
const modsOptionOf = ({ pluginConfigs }: JsonRecord) =>
  recordOf(recordOf(recordOf(pluginConfigs)?.[policyPlugin])?.options)?.allowManagedModsOnly

async function readSource(
  label: string,
  read: ReadText = (path) => unlessMissing(readOutsideText(path)),
): Promise<ManagedSource[]> {
  // A failed read must not pass for an absent source, which undefined would mean. It goes on as
  // text without settings and is reported as unreadable.
  const text = await read(label).catch(() => '')
  if (text === undefined) return []
  // A leading byte order mark isn't valid JSON, and some Windows editors write one.
  const settings = recordOf(parseJson(text.replace(/^\uFEFF/, '')))
  return [settings ? { label, settings } : { label, unreadable: true }]
}

/**
 * The existence check keeps a missing file apart from a failed conversion. `-o -` sends the result
 * to standard output; without it `plutil` would convert the file in place.
 */
async function readPlistAsJson(path: string): Promise<string | undefined> {
  if (!existsSync(path)) return undefined
  return (await runExecFile('/usr/bin/plutil', ['-convert', 'json', '-o', '-', path], readTimeoutMs)).stdout
}

export async function readRegistrySettings(key: string): Promise<string | undefined> {
  const run = await runExecFile(windowsSystemProgram('reg.exe'), ['query', key, '/v', 'Settings'], readTimeoutMs)
  // Exit code 1 counts as no such value only if the program really ended by itself. A timeout or
  // another code throws, so the key becomes unreadable instead of absent.
  const hasAnswered = !run.noExitStatus && !run.timedOut
  if (hasAnswered && run.exitCode === 1) return undefined
  if (!hasAnswered || run.exitCode !== 0) throw new Error(`${key} could not be read: ${run.stderr.trim()}`)
  return parseRegistryValue(run.stdout)
}

export function parseRegistryValue(output: string): string {
  // A line such as `    Settings    REG_SZ    {"a":1}` gives the type `REG_SZ` and the value
  // `{"a":1}`. Blanks are matched as space or tab, not `\s`, so a match can't run into the next
  // line. Without a matching line the type is undefined and the check below throws.
  const [, type, value = ''] = /^[ \t]+Settings[ \t]+(REG_[A-Z_]+)(?:[ \t]+(.*))?$/im.exec(output) ?? []
  if (type !== 'REG_SZ' && type !== 'REG_EXPAND_SZ') throw new MalformedPolicyContent('The Settings value is no text')
  return value
}

export async function readManagedDir(dir: string): Promise<ManagedSource[]> {
  const sources = await readSource(join(dir, 'managed-settings.json'))
  const folder = join(dir, 'managed-settings.d')
  let names: string[]
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    // Directory entries report links as links, not as files, so linked settings files need their
    // own test.
    names = entries.filter((entry) => entry.isFile() || entry.isSymbolicLink()).map(({ name }) => name)
  } catch (err) {
    // A missing folder is normal. Any other failure marks the whole folder unreadable and still
    // keeps the main file.
    return isMissing(err) ? sources : [...sources, { label: folder, unreadable: true }]
  }
  // Sorting is by character, and later files win: `10-a.json` comes before `9-b.json`, so the
  // latter decides.
  for (const name of names.toSorted()) {
    if (name.endsWith('.json') && !name.startsWith('.')) sources.push(...(await readSource(join(folder, name))))
  }
  return mergeSources(sources)
}

/** Merges the files of one folder: for each setting, the last file that has it wins. */
function mergeSources(sources: ManagedSource[]): ManagedSource[] {
  const unreadable = sources.filter((source) => source.unreadable)
  // Also covers an empty list (0 equals 0), which would otherwise yield a merged source out of
  // nothing.
  if (unreadable.length === sources.length) return sources
  const merged: JsonRecord = {}
  let refusedBy: string | undefined
  for (const { label, settings } of sources) {
    if (!settings) continue
    for (const name of switches) if (typeof settings[name] === 'boolean') merged[name] = settings[name]
    // Follows the file whose value currently holds. If the main file says true and a later one
    // false, nobody refuses any more and the label is cleared.
    if (typeof settings.disableSideloadFlags === 'boolean')
      refusedBy = settings.disableSideloadFlags ? label : undefined
    const allowManagedModsOnly = modsOptionOf(settings)
    if (allowManagedModsOnly !== undefined)
      merged.pluginConfigs = { [policyPlugin]: { options: { allowManagedModsOnly } } }
  }
  return [{ label: refusedBy ?? sources[0]?.label ?? 'managed-settings', settings: merged }, ...unreadable]
}

export async function collectManagedSources({
  platform = process.platform,
  managedDir = managedDirs[platform] ?? '/etc/claude-code',
  configDir = claudeConfigDir(process.env as Environment),
  plistPaths,
  readPlist = readPlistAsJson,
  readRegistry = readRegistrySettings,
}: ManagedOptions = {}): Promise<ManagedSource[]> {
  const reads = [readSource(join(configDir, 'remote-settings.json'))]
  if (platform === 'darwin') reads.push(...(plistPaths ?? managedPlists()).map((path) => readSource(path, readPlist)))
  if (platform === 'win32') {
    const [ofMachine, ofUser] = registryKeys.map((key) => readSource(key, readRegistry))
    // An unreadable user key is dropped here and so doesn't block a launch, while an unreadable
    // machine key does. Readable user settings can still forbid.
    reads.push(
      ofMachine!,
      ofUser!.then((sources) => sources.filter(({ settings }) => settings)),
    )
  }
  if (managedDir !== null) reads.push(readManagedDir(managedDir))
  // Reads run side by side, but results keep the order of `reads`, which decides whose label is
  // reported first.
  return (await Promise.all(reads)).flat()
}

/** What an administrator forbids. A source can only forbid more, never allow what another one forbids. */
export async function readManagedPolicy(options?: ManagedOptions) {
  const sources = await collectManagedSources(options)
  // Finds the first source that says true. A false elsewhere is passed over and can't lift it.
  const setBy = (name: (typeof switches)[number]) => sources.find(({ settings }) => settings?.[name] === true)
  const refusing = setBy('disableSideloadFlags')
  return {
    disableSideloadFlags: refusing !== undefined,
    allowManagedHooksOnly: setBy('allowManagedHooksOnly') !== undefined,
    disableAllHooks: setBy('disableAllHooks') !== undefined,
    allowManagedModsOnly: sources.some(({ settings }) => settings && modsOptionOf(settings) === true),
    unreadableSources: sources.flatMap(({ label, unreadable }) => (unreadable ? [label] : [])),
    sideloadRefusedBy: refusing ? `${refusing.label} (disableSideloadFlags)` : null,
  }
}

/**
 * What Orvane may bring to a launch under the administrator's policy. A source that cannot be read counts as forbidding
 * everything.
 */
export async function readSideLoadPolicy(options: ManagedOptions) {
  const policy = await readManagedPolicy(options)
  const [unreadable] = policy.unreadableSources
  // An explicit refusal is named before an unreadable source.
  const refusedBy = policy.sideloadRefusedBy ?? (unreadable === undefined ? null : `${unreadable} (unreadable)`)
  // With `disableAllHooks` alone set, hooks are false and plugins stay true; any refusal makes
  // both false.
  return {
    refusedBy,
    hooks: refusedBy === null && !policy.disableAllHooks && !policy.allowManagedHooksOnly,
    plugins: refusedBy === null && !policy.allowManagedModsOnly,
  }
}
