/*
 * Downloads the published archive of one version, unpacks it in memory and walks its tar entries.
 * The answer is true only when each expected path occurs once, as a regular file with equal bytes;
 * other entries are ignored. A failed request or unpacking rejects instead of giving false.
 */
import { auggiePackage } from '../adapters/auggie/program.ts'

const requestTimeoutMs = 4000
const largestArchiveBytes = 16_777_216
const largestContentBytes = 67_108_864
const blockBytes = 512

/** Whether files are exactly those that were published: what a build must pass before it gets a row in the table. */
export async function confirmPackageFiles(
  registry: string,
  version: string,
  expected: ReadonlyMap<string, Buffer>,
  gunzip: (archive: Buffer, limit: { maxOutputLength: number }) => Promise<Buffer>,
): Promise<boolean> {
  const address = `${registry.replace(/\/+$/, '')}/${auggiePackage}/-/auggie-${encodeURIComponent(version)}.tgz`
  const response = await fetch(address, { redirect: 'error', signal: AbortSignal.timeout(requestTimeoutMs) })
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop cancels the stream.
  for await (const chunk of response.body ?? []) {
    // A failed response without a body never gets here, but leaves `size` at 0 and is refused
    // below.
    if (!response.ok || (size += chunk.length) > largestArchiveBytes) return false
    chunks.push(chunk)
  }
  return size > 0 && holdsFiles(await gunzip(Buffer.concat(chunks), { maxOutputLength: largestContentBytes }), expected)
}

function holdsFiles(tar: Buffer, expected: ReadonlyMap<string, Buffer>): boolean {
  const seen = new Set<string>()
  for (let at = 0; at + blockBytes <= tar.length && tar[at] !== 0;) {
    const field = (from: number, to: number) =>
      tar
        .toString('utf8', at + from, at + to)
        .split('\0')[0]!
        .trim()
    if (!/^[0-7]+$/.test(field(124, 136))) return false
    // Sizes are octal: 1750 means 1000 bytes, which fill two blocks, so the next header is 1024
    // bytes after `start`.
    const [start, size] = [at + blockBytes, Number.parseInt(field(124, 136), 8)]
    if (start + size > tar.length) return false
    const path = [field(345, 500), field(0, 100)].filter(Boolean).join('/')
    const bytes = expected.get(path)
    if (bytes) {
      const isFile = ['', '0'].includes(field(156, 157))
      // A repeated path is refused even with equal bytes, since one path must stand for one file.
      if (seen.has(path) || !isFile || !bytes.equals(tar.subarray(start, start + size))) return false
      seen.add(path)
    }
    at = start + Math.ceil(size / blockBytes) * blockBytes
  }
  return seen.size === expected.size
}
