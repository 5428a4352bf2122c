import { execFileSync, spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { packFile } from '#backend/foundation/files/packed-file.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { parseLayerManifest } from '../layers/manifest.ts'
import { packedLayersFolder } from './build-source.ts'
import { manifestName } from './pack-layers.ts'
import { createReleasePacker, serverPartsName, type ServerParts } from './release-layers.ts'

test('a release packs the server for a host from what it runs itself, once', async () => {
  using folder = temporaryFolder()
  const appPath = join(folder.path, 'release')
  const partsFolder = join(appPath, packedLayersFolder)
  writeFiles(folder.path, { program: 'node and a script' })
  writeFiles(appPath, { 'bin/node': 'node', 'app/page.html': 'page' })
  const program = join(folder.path, 'program')
  const [node, page, orbiter] = await Promise.all(
    [join(appPath, 'bin/node'), join(appPath, 'app/page.html'), program].map(hashFile),
  )
  mkdirSync(partsFolder, { recursive: true })
  await packFile(program, join(partsFolder, orbiter!), join(appPath, 'bin/node'))
  const parts: ServerParts = {
    buildId: 'b1',
    layers: [
      { id: 'programs', isShared: false, key: 'k1', files: { 'bin/node': node!, 'bin/orbiter': orbiter! } },
      { id: 'ui', isShared: true, key: 'k2', files: { 'ui/index.html': page! } },
    ],
    contents: {
      [node!]: { path: 'bin/node' },
      [page!]: { path: 'app/page.html' },
      [orbiter!]: { path: `${packedLayersFolder}/${orbiter}`, packed: { isProgram: true, like: node! } },
    },
  }
  for (const key of ['linux-x64', 'linux-arm64'] as const)
    writeFileSync(join(partsFolder, serverPartsName(key)), JSON.stringify(parts))

  const layers = join(folder.path, 'layers')
  const { pid } = spawnSync('true')
  mkdirSync(join(layers, `.packing-${pid}-killed`), { recursive: true })
  const pack = createReleasePacker({ appPath, folder: layers, version: '1.0.0' })
  await Promise.all([pack('linux-x64'), pack('linux-arm64'), pack('win32-x64')])
  expect(
    readdirSync(layers)
      .filter((name) => name.endsWith('.gz'))
      .toSorted(),
  ).toEqual(['any-ui-k2.tar.gz', 'linux-arm64-programs-k1.tar.gz', 'linux-x64-programs-k1.tar.gz'])
  expect(readdirSync(layers).filter((name) => name.startsWith('.packing-'))).toEqual([])
  const manifest = parseLayerManifest(
    JSON.parse(readFileSync(join(layers, manifestName('1.0.0', 'linux-arm64')), 'utf8')),
  )
  expect(manifest.buildId).toBe('b1')
  const host = join(folder.path, 'host')
  mkdirSync(host)
  for (const { file } of manifest.layers) execFileSync('tar', ['-xzf', join(layers, file!), '-C', host])
  expect(readFileSync(join(host, 'bin/orbiter'), 'utf8')).toBe('node and a script')
  expect(statSync(join(host, 'bin/orbiter')).mode & 0o100).toBe(0o100)
  expect(readFileSync(join(host, 'ui/index.html'), 'utf8')).toBe('page')

  // What a person has emptied is packed anew, but never from something else.
  rmSync(layers, { recursive: true })
  writeFileSync(join(appPath, 'app/page.html'), 'changed')
  await expect(pack('linux-x64')).rejects.toThrow('page.html is damaged. Install Orvane again.')
  expect(readdirSync(layers).filter((name) => name.startsWith('.packing-'))).toEqual([])
})
