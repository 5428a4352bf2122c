/*
 * Checks what a request may reach: artifact previews, files of speech models, scripts of the pages
 * and files of the voice-activity detector. The artifact test sends whole requests to a handler
 * over a real temporary folder, while the others call the path functions directly. Those answer
 * with a path or record, or with undefined for whatever falls outside their rules.
 */
import { statSync, symlinkSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { artifactPreviewHandler } from './artifact-previews.ts'
import { parseModelFileRequest, resolveUiAssetScript, resolveVadAsset } from './voice-files.ts'

test('an artifact is served to who knows its capability, as the file that was resolved', async () => {
  using folder = temporaryFolder({ 'a b.html': '<h1>Chart</h1>', secret: 'no' })
  const filePath = join(folder.path, 'a b.html')
  // Read as bigint, because an inode number can be larger than a plain number holds exactly.
  const { dev, ino } = statSync(filePath, { bigint: true })
  const file = { filePath, mimeType: 'text/html', identity: { dev, ino }, policy: 'static' } as const
  const handle = artifactPreviewHandler({
    resolveRequest: async (capability, path) => (capability === 'k3y' && path === 'a b.html' ? file : null),
  })
  const address = 'http://preview-orvane.localhost/artifact-preview/k3y/a%20b.html'
  const ask = async (url: string, method = 'GET') => {
    const answer = await handle(new Request(url, { method }))
    return [answer.status, answer.headers.get('Content-Length'), await answer.text()]
  }
  const refused = [404, null, 'Not Found']

  expect(await ask(address)).toEqual([200, '14', '<h1>Chart</h1>'])
  expect(await ask(address, 'HEAD')).toEqual([200, '14', ''])
  expect(await ask(address, 'POST')).toEqual(refused)
  // Each pair spoils one part of the good address: the capability, the host, the route and the
  // escape. The last leaves `a%b.html`, which can't be decoded.
  for (const [part, other] of [
    ['k3y', 'key'],
    ['preview-', 'other-'],
    ['/artifact-', '/artefact-'],
    ['%20', '%'],
  ])
    expect(await ask(address.replace(part!, other!))).toEqual(refused)
  // The path still exists afterwards, but now leads by a link to another file, while the resolver
  // goes on handing out the identity of the first one.
  renameSync(filePath, `${filePath}.old`)
  symlinkSync(join(folder.path, 'secret'), filePath)
  expect(await ask(address)).toEqual(refused)
})

test.each([
  ['/o/tiny/resolve/main/config.json', 'config.json'],
  ['/o/tiny/resolve/r1/onnx/encoder_q4.onnx', 'onnx/encoder_q4.onnx'],
  ['/o/tiny/resolve/r2/config.json', undefined],
  ['/o/other/resolve/main/config.json', undefined],
  ['/o/tiny/resolve/main/run.js', undefined],
  ['/o/tiny/resolve/main/onnx/%2e%2e/config.json', undefined],
  ['/o/tiny/resolve/main', undefined],
])('the model file %s', (path, file) => {
  // The only known model is pinned to `r1`, so `main` is answered with `r1` and `r2` with nothing.
  const find = (id: string) => (id === 'o/tiny' ? { size: 'tiny', revision: 'r1', availableDtypes: [] } : undefined)
  expect(parseModelFileRequest(path, find)).toEqual(file && { modelId: 'o/tiny', revision: 'r1', size: 'tiny', file })
})

test('only scripts below assets are scripts of the pages', () => {
  expect(resolveUiAssetScript('/ui', '/assets/a%20b.js')).toBe(join('/ui', 'assets', 'a b.js'))
  for (const path of [
    '/assets/../secret.js',
    '/assets/..%5Cs.js',
    '/assets/dir.js/',
    '/assets/a.css',
    '/a.js',
    '/assets/%',
  ])
    expect(resolveUiAssetScript('/ui', path)).toBeUndefined()
})

test('files of the voice-activity detector are found by plain names alone', () => {
  // Only the wasm file exists, since it is the mark by which the runtime's folder is recognised.
  // The path of `ort.mjs` is answered although no such file was made.
  using modules = temporaryFolder({ 'onnxruntime-web/dist/ort-wasm-simd-threaded.wasm': '' })
  const detector = join(modules.path, '@scope/detector')
  expect(resolveVadAsset('silero_vad_legacy.onnx', detector)).toBe(join(detector, 'dist/silero_vad_legacy.onnx'))
  expect(resolveVadAsset('ort.mjs', detector)).toBe(join(modules.path, 'onnxruntime-web/dist/ort.mjs'))
  for (const name of ['..', '../package.json', '..\\x', '/etc/passwd', 'a/b', ''])
    expect(resolveVadAsset(name, detector)).toBeUndefined()
})
