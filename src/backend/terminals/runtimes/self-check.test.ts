/*
 * Runs checkRuntime against a small runtime on disk, damages one thing at a time, and compares the
 * reason, the chosen root and the logged warnings. Most cases go through `check`, which supplies a
 * recording logger and no alternative roots unless a test overrides them. Failures of the program
 * itself are simulated by swapping `probeOrbiter`, so staging, leases and discarding still work on
 * real files. The last test calls prepareAlternativeRoot directly, since its checks depend on the
 * owner, mode and links of real folders.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { runChild, type ChildRun } from '#backend/foundation/processes/child-run.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { acquireRuntimeLease } from './lease-files.ts'
import { digestOfManifest } from './manifest.ts'
import { checkRuntime, prepareAlternativeRoot, type SelfCheckOptions } from './self-check.ts'
import { createSourceManifests } from './source-manifests.ts'
import { createTestRuntime, type TestRuntime } from './testing/test-runtime.ts'

/**
 * What a run looks like when the system refuses to start the program: there is neither an exit
 * code nor a signal, and the reason comes from `startError` alone.
 */
const refused: ChildRun = {
  stdout: Buffer.alloc(0),
  stderr: Buffer.alloc(0),
  exitCode: null,
  exitSignal: null,
  startError: { error: Object.assign(new Error('spawn EACCES'), { code: 'EACCES' }), atOnce: false },
}

function check(runtime: TestRuntime, options: Partial<SelfCheckOptions> = {}) {
  const { logger, lines } = createRecordingLogger()
  const result = checkRuntime({
    ...runtime,
    alternativeRoots: [],
    readManifest: createSourceManifests((_, work) => work()),
    logger,
    ...options,
  })
  // Warnings are cut down to message and root, so that tests can compare them without the error
  // details.
  return result.then((outcome) => ({ outcome, warnings: lines.map(({ message, fields }) => [message, fields.root]) }))
}

test('the program is staged and really run', async () => {
  using runtime = createTestRuntime()
  expect(await check(runtime)).toEqual({ outcome: { ok: true, root: runtime.runtimeRoot }, warnings: [] })
})

test.each<[string, (runtime: TestRuntime) => void, string]>([
  ['no index', ({ sourceRoot }) => rmSync(join(sourceRoot, 'runtimes.json')), 'index-invalid'],
  [
    'a changed manifest',
    ({ sourceRoot }) => writeFileSync(join(sourceRoot, 'manifests/shell.json'), '{}'),
    'index-invalid',
  ],
  ['no Orbiter', ({ sourceRoot }) => rmSync(join(sourceRoot, 'orvane-orbiter')), 'binary-missing'],
  [
    'another Orbiter',
    ({ sourceRoot }) => writeFileSync(join(sourceRoot, 'orvane-orbiter'), '#!/bin/sh'),
    'staging-failed',
  ],
])('an application that brings %s is to blame', async (_, damage, reason) => {
  using runtime = createTestRuntime()
  damage(runtime)
  const { outcome } = await check(runtime)
  expect(outcome).toMatchObject({ ok: false, reason })
  // Even where staging began, as with the changed Orbiter, nothing may stay behind in the root.
  expect(readdirSync(runtime.runtimeRoot)).toEqual([])
})

test('a copy that does not run is replaced, unless somebody may use it', async () => {
  using runtime = createTestRuntime()
  const digest = digestOfManifest(runtime.manifest)
  await check(runtime)
  // Counts down with each probe. While it is above zero the probe runs `true`, which exits with 0
  // but prints nothing; after that the staged program really runs. So 1 means that the first probe
  // fails and a second would succeed.
  let failures = 1
  const probeOrbiter: SelfCheckOptions['probeOrbiter'] = (program, args, options) =>
    failures-- > 0 ? runChild('true', [], options) : runChild(program, args, options)
  const repaired = await check(runtime, { probeOrbiter })
  expect(repaired.outcome).toMatchObject({ ok: true })
  expect(repaired.warnings.map(([message]) => message)).toEqual([
    'orbiter: runtime self-check failed; trying to repair',
    'orbiter: runtime repaired by staging it again',
  ])

  // A lease on the digest makes the copy one that somebody may use. The probe fails once more, but
  // now the copy must not be discarded, so the failure stands although another probe would have
  // passed.
  const owner = { pid: process.pid, startIdentity: 'x' }
  const names = { installId: 'i', sessionId: 's', generation: 'g' }
  const lease = { ...names, holder: 'orbiter' as const, runtimeDigests: [digest], owner, ephemeral: false }
  await acquireRuntimeLease(runtime.runtimeRoot, lease)
  failures = 1
  const kept = await check(runtime, { probeOrbiter })
  expect(kept.outcome).toMatchObject({ reason: 'probe-failed', detail: 'Orbiter identity probe printed nothing' })
  expect(kept.warnings[1]).toEqual([
    'orbiter: kept the staged runtime copy, which a lease may hold',
    runtime.runtimeRoot,
  ])
})

test('a root that runs no programs gives way to the first alternative that does', async () => {
  using runtime = createTestRuntime()
  // `open` exists with mode 0o755, which prepareAlternativeRoot rejects. `closed` doesn't exist
  // yet, so it is created with 0o700 and accepted.
  const [open, closed] = ['open', 'closed'].map((name) => join(runtime.folder.path, name)) as [string, string]
  mkdirSync(open, { mode: 0o755 })
  const { outcome, warnings } = await check(runtime, {
    alternativeRoots: [open, closed],
    // Programs below the configured root are refused; the same program started from elsewhere
    // runs.
    probeOrbiter: (program, args, options) =>
      program.startsWith(runtime.runtimeRoot) ? Promise.resolve(refused) : runChild(program, args, options),
  })
  expect(outcome).toEqual({ ok: true, root: closed })
  expect(warnings.map(([, root]) => root)).toEqual([runtime.runtimeRoot, open, closed])
  // `open` is still empty, because a root is prepared before anything is staged in it.
  expect([existsSync(join(closed, digestOfManifest(runtime.manifest))), readdirSync(open)]).toEqual([true, []])
})

test('an alternative root must be ours alone', async () => {
  using runtime = createTestRuntime()
  const root = join(runtime.folder.path, 'root')
  const refusal = (path = root, uid?: number) =>
    prepareAlternativeRoot(path, uid).then(
      () => null,
      (err: Error) => err.message.replace('Alternative runtime root ', ''),
    )
  // This first call also creates the folder that the next ones examine.
  expect(await refusal()).toBeNull()
  expect(await refusal(root, process.getuid!() + 1)).toBe('belongs to another user')
  // 0o750 lets the group read and enter, which is enough to be refused.
  chmodSync(root, 0o750)
  expect(await refusal()).toBe('is open to other users')
  const link = join(runtime.folder.path, 'link')
  // The link is tried in two places: as the root itself, where lstat sees a link instead of a
  // folder, and as the root's parent, where realpath gives another path.
  symlinkSync(dirname(root), link)
  expect(await refusal(link)).toBe('must be a real directory')
  expect(await refusal(join(link, 'root'))).toBe('parent escaped through a filesystem alias')
})
