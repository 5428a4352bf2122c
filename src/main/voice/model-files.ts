import { createReadStream } from 'node:fs'
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { randomUUID } from 'node:crypto'
import type { FindSpeechModel } from '#common/records/speech-model.ts'
import { renameWhenFree } from '#backend/foundation/files/rename-when-free.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { parseModelFileRequest, type ModelFileRequest } from '../resources/voice-files.ts'

export interface ModelFilesOptions {
  folder: string
  /** The public model hub. */
  hub: string
  findModel: FindSpeechModel
  /** Made when something has to be downloaded. */
  openFetch: () => Promise<Fetch>
}

/** Files of speech models that all windows share. Only an install asks for one to be fetched. */
export interface ModelFiles {
  answer(request: Request): Promise<Response>
  /** Removes a model's files. The id comes from the catalogue, never from a page: it becomes a path. */
  remove(modelId: string): Promise<void>
  /** An older revision goes once a newer one works. */
  keepOnly(modelId: string, revision: string): Promise<void>
}

/** Pages on other origins, such as those of another machine, read the files too. */
const headers = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': '*',
  'Access-Control-Expose-Headers': '*',
}
const refuse = () => new Response('Not Found', { status: 404, headers })

export function createModelFiles({ folder, hub, findModel, openFetch }: ModelFilesOptions): ModelFiles {
  const downloads = new Map<string, Promise<unknown>>()
  const pathOf = ({ modelId, revision, file }: ModelFileRequest) => join(folder, modelId, revision, file)

  async function answer(request: Request): Promise<Response> {
    if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
    const { pathname, searchParams } = new URL(request.url)
    const wanted = request.method === 'GET' && parseModelFileRequest(pathname, findModel)
    if (!wanted) return refuse()
    const path = pathOf(wanted)
    // Another window may be fetching it just now.
    await downloads.get(path)
    const range = request.headers.get('range')
    const size = await fileSize(path)
    // An install that failed in an earlier version may have left an empty one.
    if (size) return answerFile(path, size, range)
    if (!searchParams.has('download')) return refuse()
    const address = `${hub}/${wanted.modelId}/resolve/${wanted.revision}/${wanted.file}`
    return range === null ? download(address, path) : askSize(await openFetch(), address, range)
  }

  /** The page gets the file while it is written, and so sees how far it is. */
  async function download(address: string, path: string): Promise<Response> {
    const { promise: settled, resolve } = Promise.withResolvers<void>()
    downloads.set(path, settled)
    const settle = () => {
      downloads.delete(path)
      resolve()
    }
    try {
      const fetch = await openFetch()
      const source = await fetch(address)
      if (!source.ok || !source.body) {
        settle()
        return new Response(null, { status: source.status, headers })
      }
      // Also when nobody ever begins to read.
      const content = Readable.from(storeWhileRead(source, path)).once('close', settle)
      // A packed answer says how long it was before it was unpacked.
      const length = source.headers.get('content-encoding') ? null : source.headers.get('content-length')
      return new Response(toBody(content), {
        headers: { ...headers, ...(length && { 'Content-Length': length }) },
      })
    } catch {
      settle()
      return new Response('The model hub can’t be reached', { status: 502, headers })
    }
  }

  return {
    answer,
    remove: (modelId) => rm(join(folder, modelId), { recursive: true, force: true }),
    async keepOnly(modelId, revision) {
      const revisions = await readdir(join(folder, modelId)).catch(() => [])
      const old = revisions.filter((name) => name !== revision)
      await Promise.all(old.map((name) => rm(join(folder, modelId, name), { recursive: true, force: true })))
    },
  }
}

const toBody = (content: Readable) => Readable.toWeb(content) as ReadableStream

const fileSize = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  )

function answerFile(path: string, size: number, range: string | null): Response {
  // The library reads a first byte to learn the size.
  if (range !== null) {
    return new Response('-', { status: 206, headers: { ...headers, 'Content-Range': `bytes 0-0/${size}` } })
  }
  return new Response(toBody(createReadStream(path)), { headers: { ...headers, 'Content-Length': String(size) } })
}

async function askSize(fetch: Fetch, address: string, range: string): Promise<Response> {
  const { status, headers: answered, body } = await fetch(address, { headers: { range } })
  await body?.cancel()
  const found = answered.get('content-range')
  return new Response(status === 206 ? '-' : null, {
    status,
    headers: { ...headers, ...(found && { 'Content-Range': found }) },
  })
}

/**
 * The file appears when it is whole. Whoever stops reading leaves nothing behind. It takes the response and not its body: Node
 * ends a body that nobody reads yet as soon as its response is collected as garbage, and the file would be empty.
 */
async function* storeWhileRead(source: Response, path: string) {
  const partial = `${path}.${randomUUID()}.partial`
  try {
    await mkdir(dirname(path), { recursive: true })
    const file = await open(partial, 'wx')
    try {
      for await (const chunk of source.body!) {
        await file.writeFile(chunk)
        yield chunk
      }
    } finally {
      await file.close()
    }
    await renameWhenFree(partial, path)
  } finally {
    await rm(partial, { force: true })
  }
}
