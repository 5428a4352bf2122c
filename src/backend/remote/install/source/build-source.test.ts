/*
 * Tests where the layers of a remote server come from. A packaged app with a store address
 * downloads them into a cache and checks their digests, a checkout packs them itself, and a
 * release without a store address packs what it can or explains what it lacks. `openSource`
 * supplies the defaults, and each test overrides only what its case depends on. The folders are
 * temporary, so no state passes from one test to the next.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { openLocalHost } from '#backend/remote/testing/local-host.ts'
import { buildLayerPullScript, runRemoteLayerPull } from '../layers/pull.ts'
import { describeLayers, downloadWithFetch, startLayerStore } from '../testing/layer-store.ts'
import { packSmallBuild } from '../testing/small-build.ts'
import { createRemoteServerBuildSource, type BuildSourceOptions } from './build-source.ts'
import { manifestName } from './pack-layers.ts'

const linuxManifest = manifestName('1.0.0', 'linux-x64')

/**
 * By default this is a checkout without a store. The user data lies below `appPath`, so the cache
 * can be found at `user/remote-server-cache` in the same temporary folder.
 */
function openSource(appPath: string, options: Partial<BuildSourceOptions> = {}) {
  const { logger } = createRecordingLogger()
  return createRemoteServerBuildSource({
    appPath,
    logger,
    isPackaged: false,
    r2PublicUrl: '',
    channel: 'stable',
    appVersion: '1.0.0',
    buildId: 'b1',
    userDataPath: join(appPath, 'user'),
    download: downloadWithFetch,
    // Succeeds without writing anything, so a test that needs packed layers has to pass its own
    // packer.
    packLayers: async () => {},
    ...options,
  })
}

// The steps build on each other: the first download fills the cache that the later steps count on,
// replace or empty.
test('layers come from the store, are kept, and are refused when they are not what was announced', async () => {
  using folder = temporaryFolder()
  const layers = packSmallBuild(folder.path)
  writeFileSync(join(folder.path, linuxManifest), describeLayers(layers))
  const { address, state } = await startLayerStore(folder.path)
  const source = openSource(folder.path, { isPackaged: true, r2PublicUrl: address })

  // A packaged app goes by its version, not by the `buildId` of `b1`.
  expect(source.availableBuildId()).toBe('1.0.0')
  const resolved = await source.resolveLayers('linux-x64')
  const progress = vi.fn<(progress: object) => void>()
  const there = await source.ensureLayersDownloaded('linux-x64', resolved, { onProgress: progress })
  const bytesTotal = layers.reduce((sum, { gzBytes }) => sum + gzBytes, 0)
  expect(progress).toHaveBeenLastCalledWith({ stage: 'downloading', bytesDone: bytesTotal, bytesTotal })
  expect(there.map(({ tarballPath }) => readFileSync(tarballPath))).toEqual(
    layers.map(({ tarballPath }) => readFileSync(tarballPath)),
  )
  // The second round resolves and downloads again. An unchanged number of requests shows that both
  // the manifest and the layers came from the cache.
  const before = state.asked.length
  await source.ensureLayersDownloaded('linux-x64', await source.resolveLayers('linux-x64'))
  expect(state.asked).toHaveLength(before)
  expect(state.asked[0]!.path).toBe(`/stable/1.0.0/${linuxManifest}`)

  const [first] = resolved
  // A well-formed digest that doesn't fit the content. The layer is in the cache already, so this
  // also shows that a kept file isn't accepted unless it matches.
  const other = { ...first!, sha256: 'f'.repeat(64) }
  await expect(source.ensureLayersDownloaded('linux-x64', [other])).rejects.toMatchObject({
    message: 'Unable to download the remote-server 1.0.0 for linux-x64. Check your internet connection.',
    cause: { message: expect.stringContaining('damaged') as string },
  })

  // A host that has a faster line than the desktop fetches them itself.
  using host = openLocalHost()
  // `key` and `sha256` are optional on a layer, but the pull needs both, hence the assertions.
  const { id, gzBytes, key, sha256 } = first!
  const pulled = { id, name: `${id}.tar.gz`, bytes: gzBytes, key: key!, sha256: sha256! }
  const pull = (layer: typeof pulled) =>
    runRemoteLayerPull(
      host.executor,
      buildLayerPullScript('.incoming', [{ ...layer, address: source.cdnLayerUrl(first!, 'linux-x64')! }]),
      { stallMs: 60_000 },
    )
  // The result maps each layer's id to the number of bytes that arrived.
  expect(await pull(pulled)).toEqual({ [id]: gzBytes })
  await expect(pull({ ...pulled, sha256: 'f'.repeat(64) })).rejects.toThrow('failed sha256 verification')

  // Empties the cached manifest. Otherwise the next call would be answered from the cache and
  // never see the store's new manifest, whose layers have no digest.
  writeFileSync(join(folder.path, 'user/remote-server-cache', linuxManifest), '')
  const unproven = layers.map(({ sha256: _, ...layer }) => layer)
  writeFileSync(join(folder.path, linuxManifest), describeLayers(unproven))
  await expect(source.resolveLayers('linux-x64')).rejects.toMatchObject({
    cause: { message: expect.stringContaining('has no sha256') as string },
  })
})

test('a checkout packs the server when it has none of its own build, and says so when that fails', async () => {
  using folder = temporaryFolder()
  const remote = join(folder.path, 'out/remote')
  // A manifest of another build lies there already. If it were accepted, the packer would never be
  // called.
  writeFiles(remote, { [linuxManifest]: describeLayers([], 'older') })
  const layers = packSmallBuild(remote)
  const packLayers = vi.fn<BuildSourceOptions['packLayers']>(async () => {
    // Gives up the turn before writing, so that the second `resolve` begins while the first is
    // still packing.
    await new Promise(setImmediate)
    writeFileSync(join(remote, linuxManifest), describeLayers(layers))
  })
  const source = openSource(folder.path, { packLayers })
  const stages: string[] = []
  const resolve = () => source.resolveLayers('linux-x64', { onProgress: ({ stage }) => void stages.push(stage) })
  const expected = layers.map(({ tarballPath }) => expect.objectContaining({ tarballPath }) as object)
  // Two calls at once share a single run of the packer, and the third call finds the finished
  // manifest.
  expect(await Promise.all([resolve(), resolve()])).toEqual([expected, expected])
  expect(await resolve()).toEqual(expected)
  expect(packLayers).toHaveBeenCalledOnce()
  // Three calls but two entries: both callers that waited for the packer were told, while the last
  // had nothing to wait for.
  expect(stages).toEqual(['downloading', 'downloading'])

  // Another target is used here, because `linux-x64` is packed by now and wouldn't reach the
  // failing packer.
  packLayers.mockRejectedValue(new Error('no space left'))
  await expect(source.resolveLayers('linux-arm64')).rejects.toThrow(
    'The orvane-server tarball for linux-arm64 is not built yet. Run `npm run layers -- linux-arm64`, then retry the connection.',
  )
})

test('a release says so when it lacks the server that a host needs, or the room to pack it', async () => {
  using folder = temporaryFolder()
  const source = openSource(folder.path, { isPackaged: true })
  // With an empty store address nothing can be downloaded, so the message has to name the target
  // that this installation lacks.
  await expect(source.resolveLayers('win32-x64')).rejects.toThrow('installed here without its server for win32-x64')
  await expect(source.resolveLayers('darwin-x64')).rejects.toThrow('from another Mac')

  const full = openSource(folder.path, {
    isPackaged: true,
    packLayers: () => Promise.reject(new Error('No space left')),
  })
  // The pattern ends with `$`, so the packer's own reason must close the message, after the cache
  // folder that it tried to write to.
  await expect(full.resolveLayers('linux-x64')).rejects.toThrow(
    /could not pack .* in .*remote-server-cache: No space left$/,
  )
})
