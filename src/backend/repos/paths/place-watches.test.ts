/*
 * Runs a real watching host on temporary folders and follows one place through the folder limit,
 * the handing out of changes, and a host that is stopped and then flooded.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { createHostWatchingProvider } from '../watch/host/host-watching-provider.ts'
import { createPlaceWatches } from './place-watches.ts'

test.runIf(process.platform === 'linux')(
  'nobody relies on a watcher that stands still, or has lost events',
  async () => {
    using folder = temporaryFolder({ 'small/file': '', 'large/file': '' })
    const [root, large] = [join(folder.path, 'small'), join(folder.path, 'large')]
    using stops = new DisposableStack()
    const { logger } = createRecordingLogger()
    const host = stops.adopt(createHostWatchingProvider({ logger }), (provider) => provider.dispose())
    const watches = createPlaceWatches({ watchingProvider: host, maxFolders: 10, onStarted() {} })
    // At 11 folders against a limit of 10, the large place is passed over, yet the small one
    // behind it still gets its turn.
    watches.watch([
      { root: large, folders: 11, ignored: [] },
      { root, folders: 1, ignored: [] },
    ])
    await vi.waitFor(() => expect(watches.isWatched(root)).toBe(true))
    expect(watches.isWatched(large)).toBe(false)

    // A new watch counts as incomplete, so the first take gives undefined; it also marks the start
    // from which the second can vouch for an empty list.
    expect([watches.take(root), watches.take(root)]).toEqual([undefined, []])
    writeFiles(root, { 'new/file': '' })
    expect(await watches.settle()).toBe(true)
    expect(watches.take(root)).toEqual(['new', 'new/file'])

    process.kill(host.hostPid!, 'SIGSTOP')
    expect(await watches.settle()).toBe(false)
    // Only 100 different names change, far below the limit on noted changes, so the watch must end
    // by the watcher's own report that it is unreliable.
    for (let at = 0; at < 30_000; at++) writeFileSync(join(root, String(at % 100)), 'x')
    process.kill(host.hostPid!, 'SIGCONT')
    await vi.waitFor(() => expect(watches.isWatched(root)).toBe(false))
    expect(watches.take(root)).toBeUndefined()
  },
)
