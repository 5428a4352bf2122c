/*
 * Divides a finished build into the layers that a host needs, and packs them. `describeLayers`
 * says how each layer is laid out in an empty folder, mostly by links to what exists already.
 * `planHostLayers` lays each out once in a temporary folder to derive its key from the content,
 * and `packLayers` gets the plans with those keys and the same layout functions.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { bridgeSources } from '#backend/agents/launch/bridge-bundles.ts'
import type { LayerManifest } from '#backend/remote/install/layers/manifest.ts'
import { hashTree, packLayers, type LayerPlan, type LayOut } from '#backend/remote/install/source/pack-layers.ts'
import { serverFiles } from '#common/remote/server-files.ts'
import { buildIdOf } from '#server/built-files.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { ownTarget, platformKeyOf, programName, type BuildTarget } from './build-target.ts'
import { buildOrbiterRuntime } from './orbiter-runtime.ts'
import { bundleOrbiter } from './orbiter.ts'
import { copyPackages, packagesOfServers } from './outside-packages.ts'

export interface HostLayersOptions {
  /** A finished build. */
  build: string
  /** Gets the packed layers. */
  folder: string
  /**
   * Left out, it is the system that this runs on.
   */
  target?: BuildTarget
}

/**
 * Throws without a `build.json`, which `build.ts` writes only after all parts of a build are
 * there.
 */
export const readBuildIdOf = (build: string): string => buildIdOf(readFileSync(join(build, 'build.json'), 'utf8'))

export const packHostLayers = async ({
  build,
  folder,
  target = ownTarget,
}: HostLayersOptions): Promise<LayerManifest> =>
  packLayers(await planHostLayers(build, target), {
    folder,
    platformKey: platformKeyOf(target),
    version: packageJson.version,
    buildId: readBuildIdOf(build),
  })

/** What a host needs to run the build as a server. */
export function planHostLayers(build: string, target: BuildTarget): Promise<LayerPlan[]> {
  // `dist` is a link that the next build points elsewhere. Resolved once, all layers come from the
  // same build even if that happens meanwhile.
  const layers = describeLayers(realpathSync(build), target)
  return Promise.all(
    layers.map(async ({ layOutInputs, ...layer }) => ({
      ...layer,
      key: await hashLaidOut(layOutInputs ?? layer.layOut),
    })),
  )
}

/**
 * Whatever can change the result of `layOut` has to appear in `layOutInputs`, since the key is
 * taken from these alone when they are given.
 */
interface Layer extends Omit<LayerPlan, 'key'> {
  /** What a layer is made from, when making it takes long. */
  layOutInputs?: LayOut
}

function describeLayers(build: string, target: BuildTarget): Layer[] {
  const node = target.platform === 'win32' ? serverFiles.windowsNode : serverFiles.node
  const bin = dirname(node)
  const server = dirname(serverFiles.entry)
  return [
    { id: 'node', layOut: (folder) => link(target.node, join(folder, node)) },
    {
      id: 'orbiter',
      layOut: (folder) => buildOrbiterRuntime(join(folder, bin), { isPacked: false, target }),
      // The key comes from the scripts, the packages and the Node.js that go into the executable,
      // so finding it takes no build of the executable itself.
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
          // Pages and runtime are left to the layers `ui` and `orbiter`. `server.js` gets the name
          // of the entry, and the rest goes beside it.
          if (name !== 'pages' && name !== 'runtime')
            link(join(build, name), join(folder, name === 'server.js' ? serverFiles.entry : `${server}/${name}`))
        }
        writeFileSync(join(folder, server, 'package.json'), '{"type":"module"}\n')
        // Agents' bridges are looked for beside the Orbiter.
        mkdirSync(join(folder, bin), { recursive: true })
        writeFileSync(join(folder, bin, 'package.json'), '{"type":"module"}\n')
        // Each bridge gets a file of one import. A `file:` module leads to the bundle in the
        // server's folder, while another name stays as it is, for Node.js to find among the
        // packages.
        for (const { module, file } of Object.values(bridgeSources)) {
          const source = module.startsWith('file:') ? `../${server}/${file}` : module
          writeFileSync(join(folder, bin, file), `import ${JSON.stringify(source)}\n`)
        }
      },
    },
  ]
}

async function hashLaidOut(layOut: LayOut): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-layer-'))
  try {
    await layOut(folder)
    // Without `await` here, `finally` would delete the folder while it is still being hashed.
    return await hashTree(folder)
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/**
 * The parent folders are made first, as neither call makes them. Folders become junctions on
 * Windows, which need no special rights; elsewhere the type is ignored.
 */
function link(source: string, path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  // Windows lets only administrators link files.
  if (process.platform === 'win32' && statSync(source).isFile()) copyFileSync(source, path)
  else symlinkSync(source, path, 'junction')
}
