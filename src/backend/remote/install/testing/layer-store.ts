import { readFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { ServerLayer } from '../layers/manifest.ts'
import type { DownloadFile } from '../source/layer-store.ts'

/** The manifest of a build whose layers lie beside it. */
export function describeLayers(layers: readonly ServerLayer[], buildId = 'b1'): string {
  const entries = layers.map(({ tarballPath, ...layer }) => ({ ...layer, present: true, file: basename(tarballPath) }))
  return JSON.stringify({ buildId, layers: entries })
}

/** Downloads as this machine's own programs do; hosts use programs of their own. */
export const downloadWithFetch: DownloadFile = async (address, path, { onProgress }) => {
  const response = await fetch(address)
  if (!response.ok) throw new Error(`GET ${address} → ${response.status}`)
  const bytes = Buffer.from(await response.arrayBuffer())
  await writeFile(path, bytes)
  onProgress?.(bytes.length, bytes.length)
}

/** Serves the files of a folder by their names, whatever folder an address names. */
export async function startLayerStore(folder: string) {
  const state = {
    asked: [] as { path: string; isHost: boolean }[],
    /** Who receives damaged layers. */
    damagedFor: 'nobody' as 'nobody' | 'hosts' | 'everybody',
  }
  const server = createServer(({ url = '', headers }, response) => {
    const isHost = /^(?:curl|wget)/i.test(headers['user-agent'] ?? '')
    state.asked.push({ path: url, isHost })
    const isDamaged = state.damagedFor === 'everybody' || (state.damagedFor === 'hosts' && isHost)
    const bytes = readFileSync(join(folder, basename(url)))
    response.end(isDamaged && url.endsWith('.tar.gz') ? bytes.fill(0, bytes.length - 8) : bytes)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, state }
}
