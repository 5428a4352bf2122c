import { createPublicKey, sign, verify, type KeyObject } from 'node:crypto'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'

/** The newest version, and where each system finds it. */
export interface Feed {
  version: string
  /** The package of each system, by `platform-arch`. */
  packages: Readonly<Record<string, FeedPackage>>
}

export interface FeedPackage {
  /** Absolute, or beside the feed. */
  address: string
  sha256: string
  bytes: number
}

/** This system as in the name of each package: `linux-x64`. */
export const systemName = `${process.platform}-${process.arch}`

/** A version, which becomes the name of a folder. */
const version = z.string().regex(/^\d+(\.\d+)*(-[\w.-]+)?$/)
const feedSchema = z.object({
  version,
  packages: z.record(
    z.string(),
    z.object({ address: z.string().min(1), sha256: z.string().regex(/^[0-9a-f]{64}$/), bytes: z.number().positive() }),
  ),
})
/** The feed stands in it as a text, so that the signature is of the very bytes that are read. */
const signedSchema = z.object({ feed: z.string(), signature: z.string() })

export function signFeed(feed: Feed, privateKey: KeyObject): string {
  const text = JSON.stringify(feed)
  const signature = sign(null, Buffer.from(text), privateKey).toString('base64')
  return `${JSON.stringify({ feed: text, signature }, null, 2)}\n`
}

/** Throws unless the maker's key signed it. */
export function readSignedFeed(text: string, publicKey: string): Feed {
  const signed = signedSchema.safeParse(parseJson(text)).data
  if (!signed) throw new Error('The update feed cannot be read.')
  const { feed, signature } = signed
  if (!verify(null, Buffer.from(feed), createPublicKey(publicKey), Buffer.from(signature, 'base64'))) {
    throw new Error('The update feed is not signed by the maker of this Orvane.')
  }
  return feedSchema.parse(parseJson(feed))
}
