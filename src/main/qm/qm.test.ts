/*
 * Tests the provisioning of the tool against a real HTTP server on this machine, with real
 * archives and folders, so that search, manifest, download, unpacking and stamp are exercised
 * together. createReleases supplies the server and the options, and the requests and log lines it
 * records show which way a call went. The choice of a package and the check of zip entries are
 * also tested directly.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { strToU8, zipSync } from 'fflate'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { extractZipSafely } from './archives.ts'
import { provisionQmCli, type QmOptions } from './provision-qm.ts'
import { chooseQmPackage } from './qm-release.ts'
import { readQmStamp } from './qm-stamp.ts'

/**
 * A script, so that running it shows both its content and the permission to run it.
 */
const tool = '#!/bin/sh\necho released\n'

/** The maker's releases on this machine. A kind without its own content is refused with that status. */
async function createReleases(packages: Record<string, Uint8Array>, status = 200) {
  const folder = temporaryFolder()
  const requests: string[] = []
  const server = createServer((request, response) => {
    requests.push(request.url!)
    const kind = request.url!.slice(1)
    // `/zip` gets that package's bytes. A path that names no package, such as
    // `/manifest/staging/linux/x64`, gets the manifest or the refusal.
    if (kind in packages) return void response.end(packages[kind])
    // `port` is declared further down, which works because this runs only on a request, once the
    // server listens.
    const address = (name: string) => `http://127.0.0.1:${port}/${name}`
    response.writeHead(status)
    if (status === 204) return void response.end()
    response.end(
      JSON.stringify({
        version: '3.1',
        packages: Object.fromEntries(Object.keys(packages).map((k) => [k, address(k)])),
      }),
    )
  })
  // Port 0 lets the system pick a free one.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  onTestFinished(() => {
    // `fetch` keeps connections alive, and they could hold up the closing of the server.
    server.closeAllConnections()
    server.close()
    folder.remove()
  })
  const lines: string[] = []
  // The empty environment keeps this machine's own QM_BINARY out, and waits of zero make four
  // attempts quick.
  const options: QmOptions = {
    manifestAddress: `http://127.0.0.1:${port}/manifest/{env}/{platform}/{arch}`,
    folder: folder.path,
    openFetch: async () => fetch,
    platform: 'linux',
    arch: 'x64',
    processEnv: {},
    waitsMs: [0, 0, 0],
    log: (line) => void lines.push(line),
  }
  return { folder: folder.path, requests, lines, options }
}

/**
 * The tool lies two folders deep, so the installer has to search for it. The bytes are read before
 * `using` removes the folder on return.
 */
function packTarball(): Uint8Array {
  using folder = temporaryFolder({ 'qm-3.1/bin/qm': tool })
  const file = join(folder.path, 'qm.tgz')
  execFileSync('tar', ['-czf', file, '-C', folder.path, 'qm-3.1'])
  return readFileSync(file)
}

// The zip's `docs/` is an entry for a folder, which has to be created and not written as a file.
test.for([
  { kind: 'tar.gz', pack: packTarball },
  { kind: 'zip', pack: () => zipSync({ 'bin/qm': strToU8(tool), 'docs/': new Uint8Array() }) },
])('a missing tool comes as $kind, and is there from then on', async ({ kind, pack }) => {
  const { options, folder, requests, lines } = await createReleases({ [kind]: pack() })
  const path = join(folder, 'qm/qm')
  expect(await provisionQmCli('staging', options)).toEqual({ path, source: 'downloaded' })
  // Fails unless the installer has set the executable bit, which a file written from the zip
  // lacks.
  expect(execFileSync(path, { encoding: 'utf8' })).toBe('released\n')
  expect(readQmStamp(join(folder, 'qm'))).toEqual({ env: 'staging', platform: 'linux', arch: 'x64', version: '3.1' })
  expect(requests).toEqual(['/manifest/staging/linux/x64', `/${kind}`])

  // The stamp matches this request, so the server isn't asked again.
  expect(await provisionQmCli('staging', options)).toEqual({ path, source: 'cached' })
  expect(requests).toHaveLength(2)
  // The stamp still says staging, so one more manifest and package are fetched, four requests so
  // far.
  await provisionQmCli('production', options)
  expect(lines.find((line) => line.includes('mismatches'))).toBe(
    `[qm] cached binary at ${path} mismatches request (cached env=staging vs requested env=production); re-downloading`,
  )
  // The stamp fits production by now, so the last two requests come from `force` alone.
  await provisionQmCli('production', { ...options, force: true })
  expect(requests).toHaveLength(6)
})

test('a copy whose installation was broken off is never run under the old stamp', async () => {
  const { options, folder } = await createReleases({ zip: new Uint8Array([1, 2, 3]) })
  const stamp = { env: 'production', platform: 'linux', arch: 'x64', version: '1' }
  // `gone` is no known environment, so the stamp reads as null and the `qm` beside it isn't used.
  // The download that follows fails each time, as three bytes make no zip.
  writeFiles(join(folder, 'qm'), { qm: 'half a file', '.qm-version.json': JSON.stringify({ ...stamp, env: 'gone' }) })
  await expect(provisionQmCli('production', options)).rejects.toThrow(/^qm download failed after 4 attempts: /)
  expect(readQmStamp(join(folder, 'qm'))).toBeNull()
})

test('a tool that is there is used, but without releases only the one that the person names', async () => {
  const { options, folder, requests } = await createReleases({})
  mkdirSync(join(folder, 'bin'))
  writeFileSync(join(folder, 'bin/qm'), tool, { mode: 0o755 })
  const PATH = join(folder, 'bin')
  // Without an address of its own, a call stands for a maker that publishes nothing.
  const provision = (QM_BINARY: string, manifestAddress = '') =>
    provisionQmCli('production', { ...options, manifestAddress, processEnv: { QM_BINARY, PATH } })
  expect(await provision(' /opt/qm ')).toEqual({ path: '/opt/qm', source: 'env' })
  // Blanks count as no choice. The tool on the PATH isn't taken either, because findQm gives up
  // before it looks there.
  await expect(provision('  ')).rejects.toThrow('No qm tool is set up: name one in QM_BINARY.')
  const system = { path: join(PATH, 'qm'), source: 'system' }
  // With an address, and neither a sibling nor a cached copy, the search gets as far as the PATH.
  expect(await provision('', options.manifestAddress)).toEqual(system)
  const siblingPath = (platform: string) => (platform === 'linux' ? system.path : '')
  // A sibling needs no stamp as long as no `installRoot` is given.
  expect(await provisionQmCli('production', { ...options, siblingPath })).toEqual({ ...system, source: 'sibling' })
  expect(requests).toEqual([])
})

// The first two cases fail on the manifest's status and the third on its content. The last
// replaces the server's address, and the error comes before any manifest is read.
test.for([
  { name: 'no active release', status: 204, message: / → 204 No Content \(no active release for this env/ },
  { name: 'a refusal', status: 500, message: / → 500$/ },
  { name: 'an empty list', status: 200, message: /Manifest packages is empty$/ },
  {
    name: 'an unsafe address',
    status: 200,
    manifestAddress: 'http://downloads.example/{env}',
    message: /speaks no HTTPS\.$/,
  },
])('$name is tried four times', async ({ status, message, ...changes }) => {
  const { options, lines } = await createReleases({}, status)
  await expect(provisionQmCli('production', { ...options, ...changes })).rejects.toThrow(message)
  // The fourth failure throws without announcing a retry.
  expect(lines.filter((line) => line.includes('retrying'))).toHaveLength(3)
})

test('each system takes its own kind of package first', () => {
  const packages = { zip: 'z', tgz: 't', 'tar.gz': 'g' }
  // `deb` is no known kind and is taken only because nothing else is offered.
  const chosen = [chooseQmPackage(packages, 'win32'), chooseQmPackage(packages, 'linux'), chooseQmPackage({ deb: 'd' })]
  expect(chosen.map(({ address }) => address)).toEqual(['z', 'g', 'd'])
  expect(() => chooseQmPackage({ deb: 1 })).toThrow('Manifest package URL is not a string')
})

// The names climb out directly, by an absolute path, and by way of a folder that hides the climb
// until the path is normalized.
test.for(['../out', '/etc/out', 'a/../../out'])('the zip entry %s is not written', async (name) => {
  using folder = temporaryFolder({ 'bad.zip': zipSync({ [name]: strToU8('!') }) })
  const unpacked = join(folder.path, 'extract')
  await expect(extractZipSafely(join(folder.path, 'bad.zip'), unpacked)).rejects.toThrow(
    `Unsafe zip entry path: ${name}`,
  )
  // Both relative names would have landed here, beside `extract`.
  expect(existsSync(join(folder.path, 'out'))).toBe(false)
})
