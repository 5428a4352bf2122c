import { createHmac, hash, timingSafeEqual } from 'node:crypto'
import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf, type JsonRecord } from '#common/json/read.ts'

/**
 * What events of a run are sealed with. The key is made of the token's digest, so that digest is as secret as the
 * token.
 */
export interface RunKey {
  runId: string
  epoch: string
  tokenDigest: string
}

export interface RunDescriptor extends RunKey {
  url: string
}

/** Seals what passes between a program with native hooks and the hook server. The relay's `sealed-events.ts` is its other side. */
export interface EnvelopeCodec {
  signDescriptor(descriptor: RunDescriptor): JsonRecord
  /** Opens a request. Fails for a body that was not sealed for this run. */
  openRequest(descriptor: RunDescriptor, body: JsonRecord): JsonRecord
  sealAck(descriptor: RunDescriptor, body: JsonRecord): JsonRecord
  openRetainedLoss(key: RunKey, content: unknown): JsonRecord | undefined
}

export const digestOf = (text: string) => hash('sha256', text)

const macOf = ({ runId, epoch, tokenDigest }: RunKey, purpose: string, content: string) =>
  createHmac('sha256', tokenDigest).update([purpose, runId, epoch, content].join('\0')).digest('hex')

function open(key: RunKey, purpose: string, sealed: unknown): JsonRecord | undefined {
  const { payload, mac } = recordOf(sealed) ?? {}
  if (!isText(payload) || !isText(mac)) return undefined
  const [given, expected] = [Buffer.from(mac), Buffer.from(macOf(key, purpose, payload))]
  return given.length === expected.length && timingSafeEqual(given, expected) ? recordOf(parseJson(payload)) : undefined
}

export const envelopeCodec: EnvelopeCodec = {
  signDescriptor({ url, ...key }) {
    return { runId: key.runId, epoch: key.epoch, url, mac: macOf(key, 'descriptor', url) }
  },
  openRequest(descriptor, body) {
    const opened = open(descriptor, 'request', body)
    if (!opened) throw new Error('The request was not sealed for this run')
    return opened
  },
  sealAck: (descriptor, { mac }) => ({ mac: macOf(descriptor, 'ack', String(mac)) }),
  openRetainedLoss: (key, content) => open(key, 'loss', content),
}
