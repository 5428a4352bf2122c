import { copyFileSync, createReadStream, mkdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { defaultClientConditions, type Plugin } from 'vite'
import { resolveVadAsset } from '#main/resources/voice-files.ts'
import {
  detectorFiles,
  detectorPath,
  runtimeVersion,
  workerRuntimeFiles,
  workerRuntimePath,
} from '#ui/voice/models/runtime-files.ts'
import { root } from '../setup/packages.js'

const detectorPackage = join(root, 'node_modules/@ricky0123/vad-web')

/** Where each file lies, by its path on the pages' origin. */
function listRuntimeFiles(): Map<string, string> {
  const folders = [
    [detectorPath, detectorFiles],
    [workerRuntimePath, workerRuntimeFiles],
  ] as const
  return new Map(
    folders.flatMap(([path, names]) =>
      names.map((name): [string, string] => {
        const file = resolveVadAsset(name, detectorPackage)
        if (!file) throw new Error(`The packages lack ${name}.`)
        return [path + name, file]
      }),
    ),
  )
}

function readVersion(folder: string): string {
  const { version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8')) as { version: string }
  return version
}

/** Lays what speech models run on beside the pages, as it is in its packages: the libraries load it by its name. */
export function voiceRuntime(): Plugin {
  return {
    name: 'orvane:voice-runtime',
    config: () => ({
      resolve: {
        // Else each bundle brings its own copy of the runtime, of 14 to 28 MB.
        conditions: ['onnxruntime-web-use-extern-wasm', ...defaultClientConditions],
        // The detector asks for all that the runtime can, and needs the least.
        alias: [{ find: /^onnxruntime-web$/, replacement: 'onnxruntime-web/wasm' }],
      },
    }),
    buildStart() {
      const runtime = dirname(dirname(resolveVadAsset('ort-wasm-simd-threaded.wasm', detectorPackage) ?? ''))
      const installed = `vad-${readVersion(detectorPackage)}-ort-${readVersion(runtime)}`
      if (installed !== runtimeVersion) this.error(`The installed runtime is ${installed}: change \`runtimeVersion\`.`)
    },
    configureServer({ middlewares }) {
      const files = listRuntimeFiles()
      middlewares.use((request, response, next) => {
        const path = request.url?.split('?', 1)[0] ?? ''
        const file = files.get(path)
        if (!file) return next()
        const type = { mjs: 'text/javascript', js: 'text/javascript', wasm: 'application/wasm' }[
          path.split('.').at(-1)!
        ]
        response.writeHead(200, { 'Content-Type': type ?? 'application/octet-stream' })
        createReadStream(file).pipe(response)
      })
    },
    writeBundle({ dir }) {
      for (const [path, file] of listRuntimeFiles()) placeFile(file, join(dir!, path))
    },
  }
}

/**
 * 75 MB in each of many builds would fill a disk, so a build holds links. They are relative, since a checkout may be moved.
 * What is packed holds the files.
 */
function placeFile(file: string, target: string): void {
  mkdirSync(dirname(target), { recursive: true })
  rmSync(target, { force: true })
  try {
    symlinkSync(relative(dirname(target), file), target)
  } catch {
    // Windows lets few people make links.
    copyFileSync(file, target)
  }
}
