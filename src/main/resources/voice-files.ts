import { existsSync } from 'node:fs'
import { dirname, extname, join } from 'node:path'
import type { FindSpeechModel } from '#common/records/speech-model.ts'

/** A file of a speech model, at the revision that the catalogue pins. */
export interface ModelFileRequest {
  modelId: string
  revision: string
  size: string
  file: string
}

const knownModelFiles = new Set([
  'added_tokens.json',
  'config.json',
  'generation_config.json',
  'merges.txt',
  'normalizer.json',
  'preprocessor_config.json',
  'special_tokens_map.json',
  'tokenizer.json',
  'tokenizer_config.json',
  'vocab.json',
])
const weightsPattern = /^onnx\/[\w-]+\.onnx(_data)?$/

/** The decoded path; undefined when it could lead out of its folder, on any system. */
function decodeSafePath(path: string): string | undefined {
  try {
    const decoded = decodeURIComponent(path)
    const isUnsafe = /[\\:\p{Cc}]/u.test(decoded) || decoded.split('/').some((part) => part === '..' || part === '.')
    return isUnsafe ? undefined : decoded
  } catch {
    return undefined
  }
}

/** Reads a path in the model hub's layout: `/OWNER/MODEL/resolve/REVISION/FILE`. */
export function parseModelFileRequest(path: string, findModel: FindSpeechModel): ModelFileRequest | undefined {
  const [owner, name, verb, asked, ...rest] = decodeSafePath(path)?.split('/').filter(Boolean) ?? []
  if (verb !== 'resolve') return undefined
  const [modelId, file] = [`${owner}/${name}`, rest.join('/')]
  const model = findModel(modelId)
  if (!model || (asked !== model.revision && asked !== 'main')) return undefined
  if (!knownModelFiles.has(file) && !weightsPattern.test(file)) return undefined
  return { modelId, revision: model.revision, size: model.size, file }
}

/** A script of the pages, such as a worker. @uncalled */
export function resolveUiAssetScript(uiDir: string, path: string): string | undefined {
  const decoded = decodeSafePath(path)
  if (!decoded?.startsWith('/assets/') || decoded.endsWith('/') || extname(decoded) !== '.js') return undefined
  return join(uiDir, decoded)
}

const detectorFiles = ['vad.worklet.bundle.min.js', 'silero_vad_legacy.onnx']

/** A file of the voice-activity detector, or of its runtime. The name comes from a page, so only a plain one is taken. */
export function resolveVadAsset(name: string, detectorPackageDir: string): string | undefined {
  if (!/^\w[\w.-]*$/.test(name)) return undefined
  if (detectorFiles.includes(name)) return join(detectorPackageDir, 'dist', name)
  const parent = dirname(detectorPackageDir)
  // Beside a package with a scope means beside that scope.
  const besideDetector = /[\\/]@[^\\/]+$/.test(parent) ? dirname(parent) : parent
  const runtime = [join(detectorPackageDir, 'node_modules'), besideDetector]
    .map((modules) => join(modules, 'onnxruntime-web', 'dist'))
    .find((folder) => existsSync(join(folder, 'ort-wasm-simd-threaded.wasm')))
  return runtime && join(runtime, name)
}
