import { z } from 'zod'
import type { DiffSearchMatch } from '#common/git/diffs.ts'
import type { FindOptions } from '#common/text/find-in-text.ts'

export interface DiffSearchJob {
  id: number
  /** Names the text, so that the worker splits it only once. */
  textId: number
  /** UTF-8 in shared memory: sending it copies nothing. */
  text: Uint8Array
  query: string
  options: FindOptions
}

export type DiffSearchReply =
  | { type: 'found'; id: number; files: DiffSearchMatch[] }
  | { type: 'failed'; id: number; message: string }

const reply = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('found'),
    id: z.number(),
    files: z.array(z.object({ path: z.string(), matches: z.int().min(0) })),
  }),
  z.object({ type: z.literal('failed'), id: z.number(), message: z.string() }),
])

/** What the worker that searches diffs sent; nothing for anything else. */
export const parseDiffSearchReply = (message: unknown): DiffSearchReply | undefined => reply.safeParse(message).data
