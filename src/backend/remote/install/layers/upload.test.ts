/*
 * Uploads files to a local host whose `cat` is replaced by a slow script, to check the progress
 * reports and the time limit of a copy. In the first test both sides wait for each other through a
 * file in the host's home folder.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { StageProgress } from '#common/remote/connect-progress.ts'
import { openLocalHost } from '#backend/remote/testing/local-host.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { findProcessesNaming } from '#test/kit/processes.ts'
import { RemoteCopyTimeoutError } from './layer-errors.ts'
import { copyVerified, uploadLayersByCopy } from './upload.ts'

test.skipIf(process.platform === 'win32')('a large layer on a slow line shows how far it is', async () => {
  // Takes a piece, and waits until somebody has heard of it.
  using host = openLocalHost({
    programs: {
      cat: 'dd bs=100000 count=1 iflag=fullblock 2>/dev/null; until [ -f ~/heard ]; do sleep 0.1; done; exec /bin/cat',
    },
  })
  using folder = temporaryFolder()
  const size = 3_000_000
  const tarballPath = join(folder.path, 'ui.tar.gz')
  writeFileSync(tarballPath, Buffer.alloc(size))
  const told: StageProgress[] = []
  const onProgress = (progress: StageProgress) => {
    told.push(progress)
    // The first report has 0 bytes and comes before any copying, so it must not release the host.
    // Only a report of bytes under way creates the file for which `cat` waits.
    if (progress.bytesDone) writeFileSync(join(host.home, 'heard'), '')
  }
  const layers = [{ id: 'ui', tarballPath, gzBytes: size }]
  const options = { remoteDirName: '.', onProgress }
  expect(await uploadLayersByCopy(host.executor, layers, '.', options)).toMatchObject([{ id: 'ui', bytes: size }])
  expect(told[0]).toEqual({ stage: 'uploading', bytesDone: 0, bytesTotal: size })
  expect(told.at(-1)).toEqual({ stage: 'uploading', bytesDone: size, bytesTotal: size })
  expect(told.some(({ bytesDone = 0 }) => bytesDone > 0 && bytesDone < size)).toBe(true)
})

test.skipIf(process.platform !== 'linux')('a copy past its time limit is stopped', async () => {
  // Takes minutes for the file, and ends with what sends it.
  const slow = 'while [ "$(dd bs=4096 count=1 2>/dev/null | wc -c)" -gt 0 ]; do sleep 0.2; done'
  using host = openLocalHost({ programs: { cat: slow } })
  using folder = temporaryFolder()
  const source = join(folder.path, 'ui.tar.gz')
  writeFileSync(source, Buffer.alloc(10_000_000))
  // Calls `copyVerified` directly, because `uploadLayersByCopy` would allow this size 60,000 +
  // 10,000,000 / 50 = 260,000 ms and wrap the timeout in a plain Error.
  await expect(copyVerified(host.executor, source, 'copy', 10_000_000, 500)).rejects.toThrow(RemoteCopyTimeoutError)
  // The limit rejects before it aborts the copy, so processes may outlive the rejection for a
  // while.
  await expect.poll(() => findProcessesNaming(host.home), { timeout: 30_000 }).toEqual([])
})
