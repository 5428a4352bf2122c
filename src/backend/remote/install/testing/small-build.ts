import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { writeFiles, type Files } from '#test/kit/folders.ts'
import type { ServerLayer } from '../layers/manifest.ts'

const hostFiles = fileURLToPath(new URL('../../../../server/host-files.ts', import.meta.url))

/**
 * A small program in the place of the server: it writes the same files, answers the health check and names its build.
 */
const smallServer = (build: string) => `
import { createServer } from 'node:http'
import { join } from 'node:path'
import { openHostFiles } from ${JSON.stringify(hostFiles)}
const files = openHostFiles(join(import.meta.dirname, '../data'), 3)
process.on('exit', () => files.withdraw())
process.on('SIGTERM', () => process.exit())
const started = new Date().toISOString()
const server = createServer((_, response) => response.end(JSON.stringify({ started, build: ${JSON.stringify(build)} })))
server.listen(0, '127.0.0.1', () => files.announce({ port: server.address().port, token: 'secret-token', host: '' }))
`

export const smallBuildFiles = (build = 'first'): Record<string, Files> => ({
  // Whatever runs the tests, since the real one is large.
  node: { 'bin/node': `#!/bin/sh\nexec '${process.execPath}' "$@"\n` },
  ui: { 'ui/index.html': build, [`ui/assets/${build}.js`]: build, 'ui/assets/a name.js': 'kept' },
  server: { 'server/index.js': smallServer(build), 'server/package.json': '{"type":"module"}' },
  packages: { [`node_modules/${build}/index.js`]: '' },
})

/** Packs the layers of a small build as on Windows, where no file is marked as a program. */
export function packSmallBuild(folder: string, layers: Record<string, Files> = smallBuildFiles()): ServerLayer[] {
  return Object.entries(layers).map(([id, files]) => {
    const content = join(folder, `${id}-content`)
    rmSync(content, { recursive: true, force: true })
    writeFiles(content, files)
    const key = createHash('sha256').update(JSON.stringify(files)).digest('hex').slice(0, 16)
    const tarballPath = join(folder, `${id}-${key}.tar.gz`)
    execFileSync('tar', ['-czf', tarballPath, '-C', content, ...readdirSync(content)])
    const sha256 = createHash('sha256').update(readFileSync(tarballPath)).digest('hex')
    return { id, tarballPath, gzBytes: statSync(tarballPath).size, unpackedBytes: 1000, key, sha256 }
  })
}
