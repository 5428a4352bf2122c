/*
 * Builds small installations out of a shell script and a few lines of JavaScript, and offers newer
 * ones through a signed feed on a local HTTP server, so that a real download, unpacking and trial
 * can run against them. `createTestReleases` lays out the installed version and starts the server;
 * `publish` then packs another version with `tar` and writes the feed that the server hands out.
 * The request handler reads `stallAfter` anew for each request, so a test can change it while an
 * update runs. Whoever creates the releases has to dispose of them, which ends the server and
 * deletes the folder.
 */
import { execFileSync } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { chmodSync, createReadStream, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { signFeed, systemName, type FeedPackage } from '../feed.ts'
import type { Release } from '../release.ts'

export const makerKeys = generateKeyPairSync('ed25519')
const updateKey = makerKeys.publicKey.export({ type: 'spki', format: 'pem' }).toString()

/** Says its version, and nothing while the file exists that `TEST_HOLD` names. */
const programOf = (version: string) => `
import { existsSync, writeFileSync } from 'node:fs'
const hold = process.env.TEST_HOLD
if (hold && existsSync(hold)) writeFileSync(hold, 'held')
while (hold && existsSync(hold)) await new Promise((resolve) => setTimeout(resolve, 10))
console.log('${version}')
`

/** An installation of one version that does nothing but say which one it is. */
export function layOutVersion(root: string, version: string, saidVersion = version): void {
  // `bin/node` hands its arguments to the Node that runs the tests, so no runtime is copied. The
  // type `module` lets `main.js` use imports and a top-level `await`.
  writeFiles(join(root, 'versions', version), {
    'package.json': '{"type":"module"}',
    'bin/node': `#!/bin/sh\nexec '${process.execPath}' "$@"\n`,
    'app/main.js': programOf(saidVersion),
  })
  chmodSync(join(root, 'versions', version, 'bin/node'), 0o755)
  // Relative, so that it still leads to the version after the folder was packed and unpacked
  // elsewhere.
  symlinkSync(`versions/${version}`, join(root, 'current'))
}

/** What the person gets who starts Orvane now. */
export const startedVersion = (root: string): string =>
  execFileSync(join(root, 'current/bin/node'), [join(root, 'current/app/main.js')], { encoding: 'utf8' }).trim()

export interface Publication {
  version: string
  /** What the packed program calls itself. */
  saidVersion?: string
  key?: typeof makerKeys.privateKey
  /** The size that the feed announces. */
  bytes?: number
  /** Changes the package behind the maker's back. */
  change?: (file: string) => void
}

/** A maker's file host on this machine, and an installed version that looks there. */
export async function createTestReleases(installed = '1.0.0') {
  const folder = temporaryFolder()
  const root = join(folder.path, 'installed')
  const published = join(folder.path, 'published')
  layOutVersion(root, installed)
  mkdirSync(published)
  const requests: string[] = []
  /** Where downloads went on. */
  const ranges: number[] = []
  /** Once set, only so many bytes of a package come, and then nothing. */
  let stallAfter: number | undefined

  const server = createServer((request, response) => {
    const path = join(published, request.url ?? '')
    requests.push(request.url ?? '')
    const isPackage = request.url?.endsWith('.gz') === true
    // `bytes=100-` gives 100. A missing header, or one of another form, gives 0 and with it the
    // whole file.
    const start = isPackage ? Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0) : 0
    if (start > 0) {
      ranges.push(start)
      const { size } = statSync(path)
      response.writeHead(206, { 'content-range': `bytes ${start}-${size - 1}/${size}`, 'content-length': size - start })
    } else if (isPackage) response.setHeader('content-length', statSync(path).size)
    // The response is not ended here, while `content-length` promises the rest: the client goes on
    // waiting until `breakOff` cuts the connection.
    if (stallAfter !== undefined && isPackage) response.write(readFileSync(path).subarray(start, start + stallAfter))
    else createReadStream(path, { start }).pipe(response)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const feed = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed.json`
  const release: Release = { version: installed, root, feed, updateKey }

  return {
    folder: folder.path,
    data: join(folder.path, 'data'),
    root,
    release,
    requests,
    ranges,
    stallAfter: (bytes: number | undefined) => void (stallAfter = bytes),
    breakOff: () => server.closeAllConnections(),
    async publish({ version, saidVersion, key = makerKeys.privateKey, bytes, change }: Publication): Promise<void> {
      using work = temporaryFolder()
      // Gives the archive the path `orvane/versions/VERSION`, in which `add` looks for what it
      // unpacked.
      layOutVersion(join(work.path, 'orvane'), version, saidVersion)
      const name = `orvane-${version}.tar.gz`
      const file = join(published, name)
      execFileSync('tar', ['-czf', file, '-C', work.path, 'orvane'])
      const facts: FeedPackage = { address: name, sha256: await hashFile(file), bytes: bytes ?? statSync(file).size }
      // Comes after the hash and the size were taken, so that the feed still describes the
      // unchanged package.
      change?.(file)
      writeFileSync(join(published, 'feed.json'), signFeed({ version, packages: { [systemName]: facts } }, key))
    },
    [Symbol.dispose]() {
      // A stalled response would otherwise stay open, as `close` does not cut requests that are
      // under way.
      server.closeAllConnections()
      server.close()
      folder.remove()
    },
  }
}

export type TestReleases = Awaited<ReturnType<typeof createTestReleases>>
