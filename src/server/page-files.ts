import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { extname, join, normalize } from 'node:path'
import { fileURLToPath } from 'node:url'

/** The built pages lie beside the built programs; a program that runs from source shows the last build's. */
export const pagesFolder = fileURLToPath(
  new URL(import.meta.url.endsWith('.ts') ? '../../dist/pages/' : './pages/', import.meta.url),
)

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
}

/** A path without a file is an address inside the pages, which the first page resolves itself. */
export async function servePageFile(folder: string, pathname: string, response: ServerResponse): Promise<void> {
  const wanted = join(folder, normalize(join('/', decodePath(pathname))))
  const isFile = await stat(wanted).then(
    (found) => found.isFile(),
    () => false,
  )
  if (!isFile && extname(wanted)) {
    response.writeHead(404).end()
    return
  }
  const file = isFile ? wanted : join(folder, 'index.html')
  response.writeHead(200, {
    'Content-Type': contentTypes[extname(file)] ?? 'application/octet-stream',
    // Built file names carry a hash of their content; the page that names them must be fresh.
    'Cache-Control': pathname.startsWith('/assets/') ? 'private, max-age=31536000, immutable' : 'no-cache',
  })
  createReadStream(file)
    .on('error', () => response.destroy())
    .pipe(response)
}

function decodePath(pathname: string): string {
  try {
    return decodeURIComponent(pathname).replaceAll('\0', '')
  } catch {
    return '/'
  }
}
