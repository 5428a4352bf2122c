import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { promisify } from 'node:util'
import { bridgeSources } from '#backend/agents/launch/bridge-bundles.ts'
import { hashFile } from '#backend/foundation/files/hash-file.ts'
import type { LayerManifest, ManifestLayer } from '#backend/remote/install/layers/manifest.ts'
import { serverFiles } from '#common/remote/server-files.ts'
import { buildIdOf } from '#server/built-files.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { ownTarget, programName, type BuildTarget } from './build-target.ts'
import { buildOrbiterRuntime } from './orbiter-runtime.ts'
import { bundleOrbiter } from './orbiter.ts'
import { copyPackages, packagesOfServers } from './outside-packages.ts'

export interface HostLayersOptions {
  /** A finished build. */
  build: string
  /** Gets the packed layers, their manifest and the build's id. Layers that it has already stay as they are. */
  folder: string
  target?: BuildTarget
}

/** Lays out what the layer holds, at the paths that it has on the host. Links stand for what they lead to. */
type LayOut = (folder: string) => unknown

interface LayerPlan {
  id: string
  /** Holds no programs of a system, so that one file serves all. */
  isShared?: true
  layOut: LayOut
  /** For a layer that takes long to make: what it is made from. */
  layOutInputs?: LayOut
}

const packedEnding = '.tar.gz'

/** Packs what a host needs to run the build as a server, in layers of which a later build shares most. */
export async function packHostLayers({ build, folder, target = ownTarget }: HostLayersOptions): Promise<LayerManifest> {
  mkdirSync(folder, { recursive: true })
  const facts = readFileSync(join(build, 'build.json'), 'utf8')
  const buildId = buildIdOf(facts)
  const platformKey = `${target.platform}-${target.arch}`
  const layers = await Promise.all(
    planLayers(realpathSync(build), target).map((plan) => pack(plan, folder, platformKey)),
  )
  const manifest: LayerManifest = { buildId, layers }
  const name = `orvane-server-${packageJson.version}-${platformKey}.manifest.json`
  // Last, so that whoever finds the id finds all that it stands for.
  replace(join(folder, name), JSON.stringify(manifest, null, 2))
  replace(join(folder, 'build-id.txt'), `${buildId}\n`)
  return manifest
}

function planLayers(build: string, target: BuildTarget): LayerPlan[] {
  const node = target.platform === 'win32' ? serverFiles.windowsNode : serverFiles.node
  const bin = dirname(node)
  const server = dirname(serverFiles.entry)
  return [
    { id: 'node', layOut: (folder) => link(target.node, join(folder, node)) },
    {
      id: 'orbiter',
      layOut: (folder) => buildOrbiterRuntime(join(folder, bin), { isPacked: false, target }),
      async layOutInputs(folder) {
        await bundleOrbiter(join(folder, bin), folder, target)
        link(target.node, join(folder, programName('node', target)))
      },
    },
    { id: 'packages', layOut: (folder) => copyPackages(packagesOfServers(), folder, target.packagesRoot) },
    { id: 'ui', isShared: true, layOut: (folder) => link(join(build, 'pages'), join(folder, serverFiles.pages)) },
    {
      id: 'server',
      isShared: true,
      layOut(folder) {
        for (const name of readdirSync(build)) {
          if (name !== 'pages' && name !== 'runtime')
            link(join(build, name), join(folder, name === 'server.js' ? serverFiles.entry : `${server}/${name}`))
        }
        writeFileSync(join(folder, server, 'package.json'), '{"type":"module"}\n')
        // Agents' bridges are looked for beside the Orbiter.
        mkdirSync(join(folder, bin), { recursive: true })
        writeFileSync(join(folder, bin, 'package.json'), '{"type":"module"}\n')
        for (const { module, file } of Object.values(bridgeSources)) {
          const source = module.startsWith('file:') ? `../${server}/${file}` : module
          writeFileSync(join(folder, bin, file), `import ${JSON.stringify(source)}\n`)
        }
      },
    },
  ]
}

async function pack(
  { id, isShared, layOut, layOutInputs }: LayerPlan,
  folder: string,
  platformKey: string,
): Promise<ManifestLayer> {
  const work = mkdtempSync(join(folder, `.packing-${id}-`))
  try {
    const content = join(work, 'content')
    const inputs = layOutInputs ? join(work, 'inputs') : content
    mkdirSync(inputs, { recursive: true })
    await (layOutInputs ?? layOut)(inputs)
    const key = await hashTree(inputs)
    const start = `${isShared ? 'any' : platformKey}-${id}-`
    const file = `${start}${key}${packedEnding}`
    const description = join(folder, `${file}.json`)
    // Written after the file that it describes.
    if (existsSync(description)) return JSON.parse(readFileSync(description, 'utf8')) as ManifestLayer

    if (layOutInputs) {
      mkdirSync(content)
      await layOut(content)
    }
    const packed = join(work, file)
    // Git for Windows brings a `tar` that takes `C:` for another machine, so no path here is a whole one.
    await promisify(execFile)('tar', ['-czhf', file, '-C', 'content', ...readdirSync(content)], { cwd: work })
    const files = listFiles(content)
    const layer: ManifestLayer = {
      id,
      present: true,
      file,
      key,
      sha256: await hashFile(packed),
      unpackedBytes: files.reduce((sum, path) => sum + statSync(path).size, 0),
      gzBytes: statSync(packed).size,
      fileCount: files.length,
    }
    renameSync(packed, join(folder, file))
    removeOthers(folder, start, file)
    replace(description, JSON.stringify(layer))
    return layer
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}

/** Of names, contents and what may be run. */
async function hashTree(folder: string): Promise<string> {
  const hash = createHash('sha256')
  for (const path of listFiles(folder)) {
    const isProgram = (statSync(path).mode & 0o100) !== 0
    hash.update(`${relative(folder, path).replaceAll(sep, '/')}\0${isProgram}\0${await hashFile(path)}\n`)
  }
  return hash.digest('hex').slice(0, 16)
}

/** Through links. */
function listFiles(folder: string): string[] {
  return readdirSync(folder)
    .toSorted()
    .map((name) => join(folder, name))
    .flatMap((path) => (statSync(path).isDirectory() ? listFiles(path) : [path]))
}

/** A connect may just be sending the layers of the build before, so these stay too. */
const keptBuilds = 3

function removeOthers(folder: string, start: string, newest: string): void {
  const old = readdirSync(folder)
    .filter((name) => name.startsWith(start) && name.endsWith(packedEnding) && name !== newest)
    .map((name) => ({ path: join(folder, name), at: statSync(join(folder, name)).mtimeMs }))
    .toSorted((a, b) => b.at - a.at)
  for (const { path } of old.slice(keptBuilds - 1)) {
    rmSync(`${path}.json`, { force: true })
    rmSync(path, { force: true })
  }
}

function link(source: string, path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  // Windows lets only administrators link files.
  if (process.platform === 'win32' && statSync(source).isFile()) copyFileSync(source, path)
  else symlinkSync(source, path, 'junction')
}

function replace(path: string, text: string): void {
  const partial = join(dirname(path), `.${basename(path)}.${process.pid}`)
  writeFileSync(partial, text)
  renameSync(partial, path)
}
