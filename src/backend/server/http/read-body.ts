import type { IncomingMessage } from 'node:http'
import { CodedError } from '#common/server/coded-error.ts'

/** The longest JSON body. Files are uploaded as streams, so a longer one is a mistake. */
const maxBodyBytes = 32 * 1024 * 1024

/** The longest body from a caller without a token. */
export const maxAnonymousBodyBytes = 4096

export async function readBody(request: IncomingMessage, maxBytes = maxBodyBytes): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  // Ending the loop early must leave the connection open for the refusal.
  for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw new CodedError('body_too_large', 'This request is too large.', { kind: 'too-large' })
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString()
}
