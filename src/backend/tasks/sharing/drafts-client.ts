/*
 * Publishes, fetches and removes shared tasks over HTTP. Each operation first asks the service
 * with the account's token; the patch itself then travels in a separate signed request that the
 * service's answer describes. Both kinds of request go through `send`, which limits time and size
 * and maps failures. No state is kept between calls.
 */
import { isRecord, parseJson, recordOf } from '#common/json/read.ts'
import { parseTaskShareReference, type TaskShareReference } from '#common/sharing/share-link.ts'
import { maxSharePatchBytes } from '#common/sharing/task-share.ts'
import type { Fetch } from '#backend/account/account-http.ts'
import { TaskShareError, toDraftsError } from './share-errors.ts'

/**
 * A whole `TaskShareReference` fits this type too, which is why `fetchPatch` and `remove` pass
 * theirs to `ask`.
 */
type Audience = Pick<TaskShareReference, 'organizationId' | 'access'>

/** Sends requests to the maker's service that stores shared tasks. Its failures are `TaskShareError`s. */
export interface DraftsClient {
  publish(title: string, audience: Audience, content: { patch: string; sha256: string }): Promise<TaskShareReference>
  /** Fetches the patch of a shared task, unchecked. */
  fetchPatch(reference: TaskShareReference): Promise<string>
  remove(reference: TaskShareReference): Promise<void>
}

const requestTimeoutMs = 20_000
/** The limit for a transfer. A shared task may be large, and the connection slow. */
export const transferTimeoutMs = 600_000
/**
 * Also limits the bodies of failed requests and the object store's answer to an upload.
 */
const maxAnswerBytes = 1_048_576

/** Checks a signed request. The service makes such requests to its object store, and we send them. */
export function parseSignedObjectRequest(value: unknown) {
  // A value that is no record becomes an empty one, so it fails the check below with the same
  // error. Only these three fields are passed on.
  const { url, method, headers: given } = recordOf(value) ?? {}
  if (!isRecord(given) || typeof url !== 'string' || typeof method !== 'string') {
    throw new Error('Invalid signed object request')
  }
  const headers = Object.entries(given).map(([name, header]) => {
    // A header may be one string or a list of them. Flattening treats both alike: ['a', 'b']
    // becomes 'a, b'.
    const parts: unknown[] = [header].flat()
    if (parts.some((part) => typeof part !== 'string')) throw new Error('Invalid signed object request headers')
    return [name, parts.join(', ')] as const
  })
  return { url, method, headers: Object.fromEntries(headers) }
}

/**
 * Reads a body as text and counts the bytes as they arrive, so an oversized one is stopped midway.
 * Exactly `maxBytes` is still accepted.
 */
export async function readBoundedResponse(response: Response, maxBytes: number, timeoutMs: number): Promise<string> {
  const tooLarge = () => new TaskShareError('Response exceeds size limit', 'too-large')
  if (!response.body) {
    const text = await response.text()
    if (Buffer.byteLength(text) > maxBytes) throw tooLarge()
    return text
  }
  const stop = new AbortController()
  const timer = setTimeout(
    () => stop.abort(new TaskShareError('Drafts response read timed out', 'unavailable')),
    timeoutMs,
  )
  // A pending read limit alone doesn't keep the process running.
  timer.unref()
  const chunks: Uint8Array[] = []
  let size = 0
  const sink = new WritableStream<Uint8Array>({
    write(chunk) {
      size += chunk.length
      // Throwing here fails the pipe, which also cancels the response body.
      if (size > maxBytes) throw tooLarge()
      chunks.push(chunk)
    },
  })
  // On a timeout the pipe rejects with the `TaskShareError` given to `abort`. The timer is cleared
  // on success and failure alike.
  await response.body.pipeTo(sink, { signal: stop.signal }).finally(() => clearTimeout(timer))
  // The chunks are joined before decoding because a character may be split between two of them.
  // Invalid UTF-8 throws instead of being replaced.
  return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks))
}

export function createDraftsClient({
  address,
  fetch,
  readToken,
}: {
  address: string
  fetch: Fetch
  /** The account's token. Without one, only public shares can be read. */
  readToken: () => string | undefined
}): DraftsClient {
  async function send(url: string, init: RequestInit, maxBytes: number, timeoutMs: number): Promise<string> {
    try {
      // A redirect counts as a failure, so headers and body go to no address but the given one.
      const response = await fetch(url, { ...init, redirect: 'error', signal: AbortSignal.timeout(timeoutMs) })
      if (response.ok) return await readBoundedResponse(response, maxBytes, timeoutMs)
      // A body that can't be read becomes undefined, so the status is still reported. The error
      // thrown next is caught below, where `toDraftsError` receives both.
      const body = await readBoundedResponse(response, maxAnswerBytes, requestTimeoutMs).then(parseJson, () => {})
      throw Object.assign(new Error('Drafts request failed'), { status: response.status, body })
    } catch (err) {
      const mapped = toDraftsError(err)
      if (mapped instanceof TaskShareError) throw mapped
      throw new TaskShareError('The sharing service could not be reached. Try again later.', 'unavailable', String(err))
    }
  }

  // Reads the token anew for each request, so a later sign-in takes effect without a new client.
  // Without `body`, `JSON.stringify` gives undefined and no body is sent.
  async function ask(method: string, path: string, { organizationId }: Audience, body?: object) {
    const token = readToken()
    const headers = {
      'content-type': 'application/json',
      ...(token && { authorization: `Bearer ${token}` }),
      ...(organizationId && { 'x-organization-id': organizationId }),
    }
    const init = { method, headers, body: JSON.stringify(body) }
    return recordOf(parseJson(await send(`${address}/v1/drafts${path}`, init, maxAnswerBytes, requestTimeoutMs))) ?? {}
  }

  /** Sends a signed request to the object store, without the account's token. */
  function transfer(signed: unknown, maxBytes: number, body?: string): Promise<string> {
    const { url, ...init } = parseSignedObjectRequest(signed)
    return send(url, { ...init, body }, maxBytes, transferTimeoutMs)
  }

  return {
    async publish(title, audience, { patch, sha256 }) {
      // `upload` is the signed request for the patch; the other fields identify the new draft.
      const { upload, ...ids } = await ask('POST', '', audience, { title, ...audience, sha256 })
      // The caller's audience and hash are spread last, so they win over fields of the same name
      // in the answer.
      const reference = parseTaskShareReference({ ...ids, ...audience, sha256 })
      const path = `/${reference.draftId}`
      try {
        // The upload must succeed before the draft is published, or a published share could lack
        // its patch.
        await transfer(upload, maxAnswerBytes, patch)
        await ask('POST', `${path}/publish`, audience)
      } catch (err) {
        // A draft that was never published is open to nobody, also when this fails.
        await ask('DELETE', path, audience).catch(() => {})
        // The caller gets the first failure, whether or not the deletion worked.
        throw err
      }
      return reference
    },
    async fetchPatch(reference) {
      const { draftId, changesetId, patchId } = reference
      const { download } = await ask('GET', `/${draftId}/changesets/${changesetId}/patches/${patchId}`, reference)
      return transfer(download, maxSharePatchBytes)
    },
    async remove(reference) {
      await ask('DELETE', `/${reference.draftId}`, reference)
    },
  }
}
