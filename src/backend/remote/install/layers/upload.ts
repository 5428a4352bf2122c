import { stat } from 'node:fs/promises'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { startTimeLimit } from '#backend/foundation/processes/time-limit.ts'
import { withDetails } from '#backend/remote/command-errors.ts'
import type { ShippedLayer } from '#backend/remote/connection-resolver.ts'
import type { RemoteExecutor } from '#backend/remote/remote-executor.ts'
import type { AskpassHandle } from '#backend/remote/ssh/askpass/askpass-handle.ts'
import { runSsh } from '#backend/remote/ssh/run-ssh.ts'
import { SshBinaryMissingError } from '#backend/remote/ssh/ssh-errors.ts'
import { RemoteCopyMismatchError, RemoteCopyTimeoutError } from './layer-errors.ts'
import type { ServerLayer } from './manifest.ts'

/** The time for all layers together. A first install sends about 120 MB, which takes long over a slow line. */
const phaseBudgetMs = 30 * 60_000
const repeatEveryMs = 2_000
const errorTailLength = 500
/** The time for one layer: a start, and what it takes over the slowest line that is worth waiting for. */
const layerLimitMs = (bytes: number) => 60_000 + bytes / 50

type OnProgress = (progress: StageProgress) => void
/** Copies one layer within the given time. */
export type UploadOne = (
  layer: ServerLayer,
  name: string,
  size: number,
  timeLeftMs: number,
  onBytes: (bytes: number) => void,
) => Promise<void>

/** Uploads the layers one after another, with one budget of time for all. */
export async function uploadLayersInPhase(
  layers: readonly ServerLayer[],
  onProgress: OnProgress,
  uploadOne: UploadOne,
  budgetMs: number = phaseBudgetMs,
): Promise<ShippedLayer[]> {
  const entries = await Promise.all(
    layers.map(async (layer) => ({ layer, name: `${layer.id}.tar.gz`, size: (await stat(layer.tarballPath)).size })),
  )
  const bytesTotal = entries.reduce((sum, { size }) => sum + size, 0)
  const deadline = Date.now() + budgetMs
  let [bytesBefore, bytesOfLayer] = [0, 0]
  const report = () => onProgress({ stage: 'uploading', bytesDone: bytesBefore + bytesOfLayer, bytesTotal })

  if (bytesTotal > 0) report()
  const shipped: ShippedLayer[] = []
  for (const { layer, name, size } of entries) {
    const leftMs = deadline - Date.now()
    if (leftMs <= 0)
      throw new Error(`Remote install: upload phase exceeded its ${budgetMs}ms budget before layer '${layer.id}'`)
    const repeat = setInterval(report, repeatEveryMs)
    try {
      await uploadOne(layer, name, size, leftMs, (bytes) => (bytesOfLayer = bytes))
    } finally {
      clearInterval(repeat)
    }
    bytesBefore += size
    bytesOfLayer = 0
    report()
    const { id, key = '', sha256, unpackedBytes } = layer
    shipped.push({
      id,
      name,
      bytes: size,
      key,
      ...(sha256 !== undefined && { sha256 }),
      ...(unpackedBytes !== undefined && { unpackedBytes }),
    })
  }
  return shipped
}

export interface CopyUploadOptions {
  /** The folder of the server, below the home folder. */
  remoteDirName: string
  onProgress: OnProgress
  signal?: AbortSignal | undefined
}

/** Uploads layers to a host that is reached through one held session. */
export const uploadLayersByCopy = (
  executor: RemoteExecutor,
  layers: readonly ServerLayer[],
  stagingName: string,
  { remoteDirName, onProgress }: CopyUploadOptions,
): Promise<ShippedLayer[]> =>
  uploadLayersInPhase(layers, onProgress, async ({ id, tarballPath }, name, size, leftMs, onBytes) => {
    const limitMs = Math.round(Math.min(leftMs, layerLimitMs(size)))
    // Relative to the home folder, where each command starts.
    const remotePath = `${remoteDirName}/${stagingName}/${name}`
    try {
      await copyVerified(executor, tarballPath, remotePath, size, limitMs, onBytes)
    } catch (err) {
      if (!(err instanceof RemoteCopyTimeoutError)) throw err
      throw new Error(`Remote install: uploading layer '${id}' did not complete within ${limitMs}ms.`, { cause: err })
    }
  })

/** Copies a file, and makes sure that all of it has arrived. */
export async function copyVerified(
  executor: RemoteExecutor,
  localPath: string,
  remotePath: string,
  size: number,
  timeoutMs: number,
  onBytes?: (bytes: number) => void,
): Promise<void> {
  const { promise: late, reject } = Promise.withResolvers<never>()
  const copy = new AbortController()
  const cancelLimit = startTimeLimit(
    timeoutMs,
    () => {
      const error = new RemoteCopyTimeoutError(timeoutMs)
      // First, since a host that is silent may never say that the copy has ended.
      reject(error)
      copy.abort(error)
    },
    executor.promptHold,
  )
  try {
    await Promise.race([executor.copyToRemote(localPath, remotePath, { onBytes, signal: copy.signal }), late])
  } finally {
    cancelLimit()
  }
  const { stdout, exitCode } = await executor.execFile('sh', ['-c', 'cd && wc -c <"$1"', 'sh', remotePath])
  const found = exitCode === 0 ? Number.parseInt(stdout) : Number.NaN
  if (found !== size)
    throw new RemoteCopyMismatchError(remotePath, { size }, { size: Number.isNaN(found) ? undefined : found })
}

/** `args` are those of `buildScpArgs`. `label` names what is uploaded. */
export async function scpUpload(
  args: readonly string[],
  askpass: AskpassHandle | undefined,
  signal: AbortSignal | undefined,
  timeoutMs: number,
  label: string,
): Promise<void> {
  const run = await runSsh('scp', args, { askpass, signal, timeoutMs }).catch((err: unknown) => {
    if (!(err instanceof SshBinaryMissingError)) throw err
    const message = 'scp not found — install the OpenSSH client to enable remote connections.'
    throw new SshBinaryMissingError('scp', message)
  })
  if (run.timedOut) throw new Error(`Remote install: uploading ${label} did not complete within ${timeoutMs}ms.`)
  if (run.exitCode === 0) return
  const tail = run.stderr.trim().slice(-errorTailLength)
  throw new Error(
    /subsystem request failed/i.test(run.stderr)
      ? withDetails(
          `Remote install: scp could not upload ${label} — enable the sftp Subsystem in the remote sshd_config (Subsystem sftp …)`,
          tail,
        )
      : withDetails(`Remote install: scp failed uploading ${label} (exit ${run.exitCode})`, tail),
  )
}
