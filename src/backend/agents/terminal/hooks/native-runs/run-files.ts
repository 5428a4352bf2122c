// oxlint-disable-next-line no-restricted-imports -- the files are our own
import { closeSync, openSync, readSync, rmSync, watch } from 'node:fs'
import { join } from 'node:path'
import type { JsonRecord } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { writePrivateFile } from '#backend/foundation/files/replace-file.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { digestOf } from './envelope-codec.ts'

const maxLossBytes = 8192

/**
 * The files of each run: the descriptor that tells its program where to post, and the loss file in which the program
 * notes events that it could not send. `onLossFile` gets a test for the runs whose loss file may have changed.
 */
export function createRunFiles(
  directory: string,
  { logger, onLossFile }: { logger: ScopedLogger; onLossFile: (isOf: (runId: string) => boolean) => void },
) {
  const descriptorPath = (runId: string) => join(directory, `${digestOf(runId)}.json`)
  const lossPath = (runId: string) => `${descriptorPath(runId)}.loss`
  let watcher: { close(): void } | undefined

  function stopWatching() {
    watcher?.close()
    watcher = undefined
  }

  function onWatchFailure(err: unknown) {
    stopWatching()
    logger.warn('native hook loss watcher failed', { err })
    onLossFile(() => true)
  }

  function watchLossFiles() {
    try {
      watcher ??= watch(directory, { persistent: false }, (_change, name) => {
        onLossFile((runId) => !name || join(directory, name) === lossPath(runId))
      }).on('error', onWatchFailure)
    } catch (err) {
      onWatchFailure(err)
    }
  }

  return {
    descriptorPath,
    stopWatching,
    writeDescriptor(runId: string, signed: JsonRecord): void {
      writePrivateFile(descriptorPath(runId), JSON.stringify(signed))
      watchLossFiles()
    },
    remove(runId: string): void {
      try {
        for (const path of [descriptorPath(runId), lossPath(runId)]) rmSync(path, { force: true })
      } catch (err) {
        logger.warn('native hook files could not be removed', { runId, err })
      }
    },
    /** Reads a run's loss file; undefined when there is none, or none that can be used. */
    readLoss(runId: string): unknown {
      try {
        const file = openSync(lossPath(runId), 'r')
        try {
          const buffer = Buffer.alloc(maxLossBytes + 1)
          const length = readSync(file, buffer)
          return length > maxLossBytes ? undefined : JSON.parse(buffer.toString('utf8', 0, length))
        } finally {
          closeSync(file)
        }
      } catch (err) {
        if (!isMissing(err)) logger.warn('native hook retained loss could not be read', { runId, err })
        return undefined
      }
    },
  }
}
