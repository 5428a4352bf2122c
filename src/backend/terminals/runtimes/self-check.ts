/*
 * Finds out whether Orbiters can run here by staging the runtime and starting the staged program.
 * The index and manifest are read first, since without them no root can work; then `attempt`
 * stages and probes one root, and findWorkingRoot decides between repairing a copy and moving on
 * to an alternative. Errors on the way are turned into a CheckFailure with a reason, so callers
 * look at `ok` instead of catching. Alternative roots are additionally prepared by
 * prepareAlternativeRoot, because they lie in folders where other users can write.
 */
import { lstat, mkdir, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { runChild, type ChildRun } from '#backend/foundation/processes/child-run.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { codeOf, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { isDiskFull } from './errors.ts'
import { openRuntimeRoot } from './files.ts'
import { digestOfManifest, findEntry, type RuntimeManifest } from './manifest.ts'
import {
  findWorkingRoot,
  type CheckFailure,
  type CheckFailureReason,
  type CheckResult,
  type RootCheckResult,
} from './repair-loop.ts'
import { readRuntimeIndex, type RuntimeIndex } from './runtime-index.ts'
import type { ReadSourceManifest } from './source-manifests.ts'
import { discardRuntime, stageRuntime, type DiscardOutcome } from './stage-runtime.ts'

const probeTimeoutMs = 15_000

export interface SelfCheckOptions {
  sourceRoot: string
  runtimeRoot: string
  alternativeRoots: readonly string[]
  readManifest: ReadSourceManifest
  logger: ScopedLogger
  /** Called with failures for which the installation itself is to blame. */
  reportError?: (error: unknown) => void
  /**
   * Runs the program for the probe; runChild unless a test replaces it.
   */
  probeOrbiter?: (program: string, args: readonly string[], options: { timeoutMs: number }) => Promise<ChildRun>
  selfCheckTimeoutMs?: number
  /**
   * The user who must own an alternative root; the user of this process if absent.
   */
  runtimeRootUid?: number
  platform?: NodeJS.Platform
}

/** Proves that Orbiters of this build start on this machine, and finds the root from which they do. Never fails. */
export async function checkRuntime(options: SelfCheckOptions): Promise<RootCheckResult> {
  const { sourceRoot, runtimeRoot, alternativeRoots, readManifest, logger, reportError = () => {} } = options
  let index: RuntimeIndex
  let manifest: RuntimeManifest
  try {
    index = await readRuntimeIndex(sourceRoot)
    // The runtime for terminals is the one to test. Without it the runtime of the `claude-code`
    // adapter takes its place, and requireOrbiter then makes sure that it lists the Orbiter and
    // its preloads.
    const ref = index.terminal ?? index.adapters.get('claude-code')?.runtime
    manifest = await readManifest(sourceRoot, ref, 'orbiter.self-check.read-manifest')
    requireOrbiter(index, manifest)
  } catch (err) {
    reportError(err)
    return failed('index-invalid', err)
  }
  const { orbiter, packed } = index
  // A packed Orbiter lies among the sources under another path, so that path is the one to look
  // for. An lstat error of any kind counts as missing here.
  const brought = packed.get(orbiter)?.source ?? orbiter
  if (!(await unlessMissing(lstat(join(sourceRoot, brought))).catch(() => undefined))) {
    return failed('binary-missing', new Error(`${brought} is missing among the runtime sources`))
  }

  const attempt = async (root: string): Promise<CheckResult> => {
    let program: string
    try {
      const staged = await stageRuntime({ sourceRoot, runtimeRoot: await openRuntimeRoot(root), manifest, packed })
      program = join(staged.runtimePath, orbiter)
    } catch (err) {
      reportError(err)
      // A full disk has its own reason, as it says nothing about the files being staged.
      return failed(isDiskFull(err) ? 'disk-full' : 'staging-failed', err)
    }
    return probe(program, options)
  }
  return findWorkingRoot({
    configuredRoot: runtimeRoot,
    alternativeRoots,
    digest: digestOfManifest(manifest),
    attempt,
    discard: discardIfThere,
    // A rejection here means that the root is not to be used, so it has to come before anything is
    // staged there.
    prepare: (root) => prepareAlternativeRoot(root, options.runtimeRootUid),
    logger,
  })
}

const failed = (reason: CheckFailureReason, err: unknown): CheckFailure => ({
  ok: false,
  reason,
  detail: (err as Error).message,
})

/** Fails unless the runtime holds all that an Orbiter is started with. */
export function requireOrbiter({ orbiter, preloads }: RuntimeIndex, manifest: RuntimeManifest): void {
  for (const path of [orbiter, ...preloads]) {
    if (!findEntry(manifest, path)) throw new Error(`The ${manifest.adapter} runtime does not list ${path}`)
  }
}

/**
 * Returns undefined when the root holds no copy with this digest, which keeps "nothing to discard"
 * apart from the outcomes of discardRuntime.
 */
async function discardIfThere(root: string, digest: string): Promise<DiscardOutcome | undefined> {
  const isThere = await unlessMissing(lstat(join(root, digest)))
  return isThere && discardRuntime(root, digest)
}

/** Asks the published program for our process's identity, which it can only answer when it can really run. */
async function probe(
  program: string,
  { probeOrbiter = runChild, selfCheckTimeoutMs = probeTimeoutMs, platform = process.platform }: SelfCheckOptions,
): Promise<CheckResult> {
  const run = await probeOrbiter(program, ['--identity', String(process.pid)], { timeoutMs: selfCheckTimeoutMs })
  if (run.exitCode === 0) {
    // Exit code 0 isn't proof enough: a program like `true` ends that way too without having
    // answered.
    const isAnswer = run.stdout.toString().trim() !== ''
    return isAnswer ? { ok: true } : failed('probe-failed', new Error('Orbiter identity probe printed nothing'))
  }
  return failed(classifyProbeFailure(run, platform), new Error(describeRun(run)))
}

/**
 * Maps the error code of a failed start to a reason. Platforms without their own entry use
 * `posix`, so EACCES means `not-executable` on Linux but `blocked` on Windows. Codes that aren't
 * listed become `probe-failed`.
 */
const startFailures: Partial<Record<NodeJS.Platform | 'posix', Record<string, CheckFailureReason>>> = {
  posix: { EACCES: 'not-executable', EPERM: 'blocked', ENOENT: 'binary-missing' },
  // Security software there hides a program or refuses to open it.
  win32: { EACCES: 'blocked', EPERM: 'blocked', ENOENT: 'blocked', UNKNOWN: 'blocked' },
}

function classifyProbeFailure(run: ChildRun, platform: NodeJS.Platform): CheckFailureReason {
  const { startError, endedBy, exitSignal } = run
  if (startError) {
    const reasons = startFailures[platform] ?? startFailures.posix
    return reasons?.[codeOf(startError.error) ?? ''] ?? 'probe-failed'
  }
  // Has to come before the look at the signal: a run that was cut off may carry one as well, and
  // would pass for `blocked` on macOS.
  if (endedBy === 'time-limit') return 'timed-out'
  // macOS kills what its signature doesn't cover.
  return platform === 'darwin' && exitSignal === 'SIGKILL' ? 'blocked' : 'probe-failed'
}

function describeRun({ startError, endedBy, exitCode, exitSignal, stderr }: ChildRun): string {
  if (startError) return startError.error.message
  // Gives, for example, "ended with SIGKILL" or "ended with exit code 1"; the signal goes first
  // because the exit code is null then.
  const end = endedBy === 'time-limit' ? 'timed out' : `ended with ${exitSignal ?? `exit code ${exitCode}`}`
  return `Orbiter identity probe ${end}: ${stderr.toString().trim()}`
}

/**
 * Creates an alternative root, and checks whose it is: in a folder that others may write to, a root made by somebody
 * else could hold anything.
 */
export async function prepareAlternativeRoot(root: string, uid = process.getuid?.()): Promise<void> {
  // Windows has no user ids in Node, so ownership can't be checked there.
  if (uid === undefined) throw new Error('An alternative runtime root needs a POSIX user id')
  const parent = dirname(root)
  // Checked before mkdir, so that nothing is created behind a link. This is also why a root on
  // macOS must be given below `/private/tmp`: `/tmp` is a link there and would be refused.
  if ((await realpath(parent)) !== parent) {
    throw new Error('Alternative runtime root parent escaped through a filesystem alias')
  }
  // A folder from an earlier start is fine at this point. The mode applies just to a new folder,
  // so the checks below must judge an existing one.
  await mkdir(root, { mode: 0o700 }).catch((err: unknown) => {
    if (codeOf(err) !== 'EEXIST') throw err
  })
  // lstat doesn't follow links, so a link to a folder fails the next check instead of passing as
  // its target.
  const facts = await lstat(root)
  if (!facts.isDirectory()) throw new Error('Alternative runtime root must be a real directory')
  if (facts.uid !== uid) throw new Error('Alternative runtime root belongs to another user')
  // The mask covers the rights of group and others: 0o750 leaves 0o050 and is refused, 0o700
  // leaves 0.
  if ((facts.mode & 0o077) !== 0) throw new Error('Alternative runtime root is open to other users')
  if ((await realpath(root)) !== root) throw new Error('Alternative runtime root escaped through a filesystem alias')
}
