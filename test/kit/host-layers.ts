import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseLayerManifest, presentManifestLayers, type ServerLayer } from '#backend/remote/install/layers/manifest.ts'
import packageJson from '../../package.json' with { type: 'json' }

const root = fileURLToPath(new URL('../../', import.meta.url))

/** The whole server that desktops install on machines like this. Packing it takes most of a minute after a change. */
export function packServer(): { version: string; layers: ServerLayer[] } {
  const platformKey = `${process.platform}-${process.arch}`
  execFileSync(process.execPath, [join(root, 'scripts/run.js'), 'layers', platformKey], { cwd: root, stdio: 'pipe' })
  const folder = join(root, 'out/remote')
  const path = join(folder, `orvane-server-${packageJson.version}-${platformKey}.manifest.json`)
  const manifest = parseLayerManifest(JSON.parse(readFileSync(path, 'utf8')))
  return { version: manifest.buildId!, layers: presentManifestLayers(manifest, folder) }
}
