import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

interface Draft {
  owner: string
  access: string
  patch?: string
  isPublished?: boolean
}

/**
 * The maker's drafts service and its object store on loopback. Give its `url` to a back end as `ORVANE_DRAFTS_URL`. Any
 * token is an account, and an organization has no members but the owner of a draft.
 */
export async function startDraftsService() {
  const drafts = new Map<string, Draft>()
  const signed = (method: string, id: string) => ({
    url: `${url}/objects/${id}`,
    method,
    headers: { 'x-signed': ['a', 'b'] },
  })

  function answer({ method, url: path = '', headers }: IncomingMessage, body: string): [number, unknown?] {
    const { authorization: account } = headers
    const id = /^\/(?:v1\/drafts|objects)\/([^/]+)/.exec(path)?.[1]
    if (!id) {
      if (!account) return [401]
      const draftId = randomUUID()
      drafts.set(draftId, { owner: account, access: (JSON.parse(body) as Draft).access })
      return [200, { draftId, changesetId: 'changeset', patchId: 'patch', upload: signed('PUT', draftId) }]
    }
    const draft = drafts.get(id)
    if (!draft) return [404]
    if (path.startsWith('/objects')) {
      if (account || headers['x-signed'] !== 'a, b') return [400]
      if (method === 'PUT') draft.patch = body
      return [200, method === 'GET' ? draft.patch : '']
    }
    const isOpen = account === draft.owner || (method === 'GET' && draft.access === 'public' && draft.isPublished)
    if (!isOpen) return [account ? 403 : 401]
    if (method === 'POST') draft.isPublished = true
    if (method === 'DELETE') drafts.delete(id)
    return [200, { download: signed('GET', id) }]
  }

  const server = createServer(async (request, response) => {
    const sent = await text(request)
    if (request.url?.startsWith('/objects')) service.onTransfer()
    const [status, body = {}] = answer(request, sent)
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const service = {
    url,
    drafts,
    /** Called while a snapshot is on its way to the object store, or from there. */
    onTransfer: () => {},
    [Symbol.dispose]: () => server.close().closeAllConnections(),
  }
  return service
}
