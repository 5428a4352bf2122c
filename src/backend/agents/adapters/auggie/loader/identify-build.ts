import { closeSync, readSync, realpathSync, statSync } from 'node:fs'
import { basename, isAbsolute } from 'node:path'
import { openOutsideFileSync } from '#backend/foundation/files/outside-files.ts'
import type { HookProcessIdentity } from '#backend/agents/adapters/members/hooks.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import { homeOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { resolveCmdShim } from '#backend/agents/launch/discovery/cmd-shim.ts'
import { dataFolderOf } from '../program.ts'
import { executableOf, findPackage } from '../updates.ts'
import type { SupportedBuild } from './builds.ts'
import { createPatcher } from './patching.ts'

const largestScriptBytes = 67_108_864
const mostVerdicts = 16
/** The verdict on each state of a script, so that an unchanged script is hashed once. */
const verdicts = new Map<string, SupportedBuild | null>()

/** The script that a path leads to and its build; null for anything but exactly one of the builds. Never fails. */
export function identifyBuild(
  path: string,
  builds: readonly SupportedBuild[],
): { entry: string; build: SupportedBuild } | null {
  try {
    const entry = realpathSync(resolveCmdShim(path) ?? path)
    const { dev, ino, size, mtimeMs, ctimeMs } = statSync(entry)
    const found = findPackage(entry)
    if (!found || executableOf(found.folder, found.manifest) !== entry) return null
    const row = builds.find(
      ({ version, entryFile }) => version === found.manifest.version && entryFile === basename(entry),
    )
    if (!row || size > largestScriptBytes) return null
    const patcher = createPatcher()
    if (row.prebundledMcp) patcher.patchExtension(entry, row.prebundledMcp)
    const key = JSON.stringify([entry, dev, ino, size, mtimeMs, ctimeMs, row.version])
    if (!verdicts.has(key)) {
      if (verdicts.size >= mostVerdicts) verdicts.clear()
      verdicts.set(key, patcher.patchScript(entry, row) === undefined ? null : row)
    }
    const build = verdicts.get(key)
    return build ? { entry, build } : null
  } catch {
    return null
  }
}

/**
 * Whether the path is the program itself. A wrapper script would stand between the process that we launch and the one
 * that sends the events.
 */
function isRealExecutable(path: string): boolean {
  try {
    const [file, head] = [openOutsideFileSync(path), Buffer.alloc(2)]
    readSync(file, head)
    closeSync(file)
    return head.toString() !== '#!'
  } catch {
    return false
  }
}

/** What recognises the launched process; undefined when that would not be the program itself, with hooks patched in. */
export function resolveProcessIdentity(
  { command, args: [first = ''], env, cwd }: ProgramLaunch,
  builds: readonly SupportedBuild[],
): HookProcessIdentity | undefined {
  if ('ORVANE_HOST_FORWARD_ENV' in env || !isAbsolute(command)) return undefined
  const isNode = /^node(\.exe)?$/.test(basename(command))
  const isDirect = isNode ? isAbsolute(first) && isRealExecutable(command) : process.platform !== 'win32'
  const found = isDirect && identifyBuild(isNode ? first : command, builds)
  if (!found || !found.build.hookReplacements?.length) return undefined
  const { version, sha256 } = found.build
  const originalLaunchProof = JSON.stringify({ entry: found.entry, version, sha256 })
  return { home: homeOf(env), dataFolder: dataFolderOf(env), cwd, originalLaunchProof }
}
