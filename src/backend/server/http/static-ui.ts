import { createHash } from 'node:crypto'
import { open, readFile, stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { promisify } from 'node:util'
import { gzip } from 'node:zlib'
import { readModelSources } from '#backend/foundation/model-sources.ts'
import { connectPageMeta, markPage, pageBuildMeta } from '#common/server/http.ts'
import { defaultModelSources, modelSourcesMeta, writeModelSources } from '#common/voice/model-sources.ts'
import { acceptsGzip } from './gzip.ts'

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json',
  '.woff2': 'font/woff2',
}
const compressible = new Set(['.css', '.html', '.js', '.json', '.map', '.mjs', '.svg', '.txt', '.wasm', '.webmanifest'])

/** Matches files that the build names after their content, so that they never change. */
const hashedAsset = /^\/assets\/.+-[\w-]{8}\.\w+$/
const keptForGood = 'public, max-age=31536000, immutable'

/**
 * The content security policy. Only the build's own scripts run, whatever a text on the page manages to insert. No
 * other page may frame a signed-in one, because it could steer a click onto an approval there. WebAssembly is allowed
 * for the highlighter of the diff renderer.
 */
const contentSecurityPolicy =
  "script-src 'self' 'wasm-unsafe-eval'; object-src 'none'; base-uri 'none'; frame-ancestors 'none'"

/** The folder of files with up to 30 MB each. They are named after their version, and sent as they are on the disk. */
const largeFiles = '/voice-runtime/'

const compress = promisify(gzip)

export interface StaticUiOptions {
  /** The build, which is written into the first page, so that the page can tell when the server has another one. */
  pageBuild?: string | null
  /** The address at which a browser behind the relay gets a session. */
  connectPage?: string | undefined
  compress?: boolean
}

/** Answers with a file of the built pages. An address without a file gets the first page, which resolves it itself. */
export async function serveStaticUi(
  root: string,
  requestPath: string,
  request: Pick<IncomingMessage, 'headers'>,
  response: ServerResponse,
  { pageBuild, connectPage, compress: mayCompress = true }: StaticUiOptions = {},
): Promise<void> {
  const path = resolvePagePath(requestPath)
  if (path === null) return notFound(response)
  if (path.startsWith(largeFiles)) return serveLargeFile(join(root, path), response)
  let file: { path: string; content: Buffer } | null
  try {
    file = await readPageFile(root, path)
  } catch {
    response.writeHead(503, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Service Unavailable')
    return
  }
  if (!file) return notFound(response)

  const content = file.path === '/index.html' ? markFirstPage(file.content, { pageBuild, connectPage }) : file.content
  const extension = extname(file.path)
  const isHashed = hashedAsset.test(file.path)
  const isCompressible = mayCompress && compressible.has(extension)
  const headers: Record<string, string> = {
    'Cache-Control': isHashed ? keptForGood : 'no-cache',
    ...(isCompressible && { Vary: 'Accept-Encoding' }),
    ...(extension === '.html' && { 'Content-Security-Policy': contentSecurityPolicy }),
  }
  if (!isHashed) {
    headers.ETag = `W/"${createHash('sha1').update(content).digest('base64url')}"`
    if (matchesTag(request.headers['if-none-match'], headers.ETag)) {
      response.writeHead(304, headers).end()
      return
    }
  }
  headers['Content-Type'] = contentTypes[extension] ?? 'application/octet-stream'
  const isCompressed = isCompressible && acceptsGzip(request)
  if (isCompressed) headers['Content-Encoding'] = 'gzip'
  const body = isCompressed ? await compress(content) : content
  response.writeHead(200, { ...headers, 'Content-Length': body.length }).end(body)
}

function markFirstPage(content: Buffer, { pageBuild, connectPage }: StaticUiOptions): Buffer {
  const sources = writeModelSources(readModelSources(process.env))
  const marks = [
    ...(pageBuild ? [[pageBuildMeta, pageBuild] as const] : []),
    ...(connectPage ? [[connectPageMeta, connectPage] as const] : []),
    ...(sources === writeModelSources(defaultModelSources) ? [] : [[modelSourcesMeta, sources] as const]),
  ]
  if (marks.length === 0) return content
  return Buffer.from(marks.reduce((html, [name, value]) => markPage(html, name, value), content.toString()))
}

async function serveLargeFile(path: string, response: ServerResponse): Promise<void> {
  const file = await ifPresent(open(path))
  const found = await file?.stat()
  if (!file || !found?.isFile()) {
    await file?.close()
    return notFound(response)
  }
  response.writeHead(200, {
    'Cache-Control': keptForGood,
    'Content-Type': contentTypes[extname(path)] ?? 'application/octet-stream',
    'Content-Length': found.size,
  })
  // Whoever leaves before the end is no error.
  await pipeline(file.createReadStream(), response).catch(() => response.destroy())
}

/**
 * The path of a file within the folder of the pages, or null for one that must not be served. It is checked before the
 * disk is looked at, so that nobody finds out whether a hidden file exists, let alone gets one.
 */
function resolvePagePath(requestPath: string): string | null {
  let decoded: string
  try {
    decoded = decodeURIComponent(requestPath)
  } catch {
    return null
  }
  const segments = decoded.split(/[/\\]/)
  if (decoded.includes('\0') || segments.some((segment) => segment.startsWith('.'))) return null
  return `/${segments.filter(Boolean).join('/')}`
}

async function readPageFile(root: string, path: string): Promise<{ path: string; content: Buffer } | null> {
  const found = await ifPresent(stat(join(root, path)))
  if (!found && extname(path)) return null
  let filePath = path
  if (!found) filePath = '/index.html'
  else if (found.isDirectory()) filePath = path === '/' ? '/index.html' : `${path}/index.html`
  const content = await ifPresent(readFile(join(root, filePath)))
  return content && { path: filePath, content }
}

async function ifPresent<Value>(reading: Promise<Value>): Promise<Value | null> {
  try {
    return await reading
  } catch (err) {
    const { code } = err as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') return null
    throw err
  }
}

const matchesTag = (wanted: string | undefined, tag: string) =>
  wanted !== undefined && wanted.split(',').some((each) => each.trim() === tag || each.trim() === '*')

function notFound(response: ServerResponse): void {
  response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8' }).end('Not Found')
}
