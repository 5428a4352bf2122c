import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isDiskFull } from '../runtimes/errors.ts'
import { openRuntimeRoot } from '../runtimes/files.ts'
import { findEntry } from '../runtimes/manifest.ts'
import type { RootCheckResult } from '../runtimes/repair-loop.ts'
import { readRuntimeIndex } from '../runtimes/runtime-index.ts'
import { checkRuntime, requireOrbiter, type SelfCheckOptions } from '../runtimes/self-check.ts'
import { createSourceManifests } from '../runtimes/source-manifests.ts'
import { stageRuntime } from '../runtimes/stage-runtime.ts'
import type { TimeStep } from '../runtimes/timed-step.ts'
import { OrbiterLaunchPreparationError } from './errors.ts'
import type { OrbiterRuntime } from './orbiter-paths.ts'

export interface RuntimeProvider {
  /** Checks the runtime once for each back end, before the first Orbiter. Later calls answer the same result. */
  check(reportError?: (error: unknown) => void): Promise<RootCheckResult>
  /** The result of the check; undefined when there was none. */
  readonly checked: Promise<RootCheckResult> | undefined
  /** Publishes the files for an agent's Orbiter or, without an adapter, for a shell's. */
  stage(adapterId?: string): Promise<OrbiterRuntime>
}

export function createRuntimeProvider(
  options: Omit<SelfCheckOptions, 'readManifest' | 'reportError'> & { logger: ScopedLogger; timeStep: TimeStep },
): RuntimeProvider {
  const { sourceRoot, timeStep } = options
  const readManifest = createSourceManifests(timeStep)
  let activeRoot = options.runtimeRoot
  let checked: Promise<RootCheckResult> | undefined

  /** Runs a step. Its failure says which step it was, and adds the reason that an earlier check may have found. */
  async function prepare<T>(step: string, work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (err) {
      const check = await checked
      const reason = isDiskFull(err) ? 'disk-full' : check?.ok === false ? check.reason : undefined
      throw new OrbiterLaunchPreparationError(step, err, reason)
    }
  }

  return {
    get checked() {
      return checked
    },
    check(reportError) {
      checked ??= checkRuntime({ ...options, readManifest, ...(reportError && { reportError }) }).then((result) => {
        if (result.ok) activeRoot = result.root
        return result
      })
      return checked
    },
    async stage(adapterId) {
      await checked
      const index = await prepare('orbiter.read-index', () => readRuntimeIndex(sourceRoot))
      const { packed, orbiter, terminal, nodeRuntime } = index
      const own = adapterId === undefined ? undefined : index.adapters.get(adapterId)?.runtime
      // An agent with files of its own needs the program as well, which lies with the scripts' interpreter.
      const refs = own ? [own, nodeRuntime] : [terminal]
      const manifests = await prepare('orbiter.read-manifest', () =>
        Promise.all(refs.map((ref) => readManifest(sourceRoot, ref, 'orbiter.read-manifest'))),
      )
      return prepare('orbiter.stage-runtime', async () => {
        const program = manifests.find((manifest) => findEntry(manifest, orbiter)) ?? manifests[0]!
        requireOrbiter(index, program)
        const runtimeRoot = await openRuntimeRoot(activeRoot)
        const staged = []
        for (const manifest of manifests) {
          staged.push(await stageRuntime({ sourceRoot, runtimeRoot, manifest, packed }))
        }
        const { runtimePath } = staged.find(({ manifest }) => manifest === program)!
        return {
          runtimeRoot,
          runtimeDigests: staged.map(({ digest }) => digest),
          orbiterCommand: join(runtimePath, orbiter),
        }
      })
    },
  }
}
