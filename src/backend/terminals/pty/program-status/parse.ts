import { programBlockers, programStates } from '#common/terminal/program-status.ts'
import type { ProgramStatus } from '#common/terminal/program-status.ts'

/** The largest size of each field, in bytes as it is written, and for texts also in characters after decoding. */
const limits = {
  state: { bytes: 16 },
  id: { bytes: 64 },
  kind: { bytes: 32 },
  progress: { bytes: 8 },
  title: { bytes: 1024, characters: 256 },
  msg: { bytes: 4096, characters: 2048 },
  app: { bytes: 64 },
} as const
type Field = keyof typeof limits

const maxKeyBytes = 16
const idPattern = /^[\w.-]+$/
const appPattern = /^[\w .@/+-]+$/
/** Invisible characters, which change how a text reads. */
const invisible = /[\p{Cf}\u2028\u2029]/gu

/** Reads how a program takes back a status, as in `state=clear:id=build`. Answers the id of the status. */
export function parseClearedStatus(body: string): string | undefined {
  const values = readFields(body)
  return values?.get('state') === 'clear' ? (values.get('id') ?? '') : undefined
}

/**
 * Reads a status such as `state=working:progress=40:title=VW5pdCB0ZXN0cw==`. Undefined when any part of it isn't valid,
 * because half of a status would mislead.
 */
export function parseProgramStatus(body: string): ProgramStatus | undefined {
  const values = readFields(body)
  const state = programStates.find((each) => each === values?.get('state'))
  const id = values?.get('id') ?? ''
  if (!values || !state || (values.has('id') && !idPattern.test(id))) return undefined
  const kind = state === 'blocked' ? programBlockers.find((each) => each === values.get('kind')) : undefined
  const progress = state === 'blocked' || state === 'working' ? parsePercent(values.get('progress')) : undefined
  const [title, msg, app] = [values.get('title'), values.get('msg'), values.get('app')]
  return {
    id,
    state,
    ...(kind && { kind }),
    ...(progress !== undefined && { progress }),
    ...(title && { title }),
    ...(msg && { msg }),
    ...(app && appPattern.test(app) && { app }),
  }
}

function readFields(body: string): Map<Field, string> | undefined {
  const values = new Map<Field, string>()
  for (const field of body.split(':')) {
    const at = field.indexOf('=')
    if (at === -1) {
      if (field === 'id') return undefined
      continue
    }
    const [key, value] = [field.slice(0, at), field.slice(at + 1)]
    if (Buffer.byteLength(key) > maxKeyBytes) return undefined
    if (!isField(key)) continue
    if (Buffer.byteLength(value) > limits[key].bytes) return undefined
    if (!/^[ -~]*$/.test(value)) {
      if (key === 'id') return undefined
      continue
    }
    if (key !== 'title' && key !== 'msg') {
      values.set(key, value)
      continue
    }
    const text = decodeText(value, limits[key].characters)
    if (text === undefined) return undefined
    values.set(key, text)
  }
  return values
}

const isField = (key: string): key is Field => Object.hasOwn(limits, key)

/** Decodes a text; undefined when it can't be decoded, is too long or holds control characters. */
function decodeText(value: string, maxCharacters: number): string | undefined {
  try {
    const text = decodeBase64(value)
    return text.length > maxCharacters || /\p{Cc}/u.test(text) ? undefined : text.replace(invisible, '').trim()
  } catch {
    return undefined
  }
}

function decodeBase64(value: string): string {
  if (!/^[A-Za-z\d+/]*={0,2}$/.test(value)) throw new SyntaxError('Not Base64')
  return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(value, 'base64'))
}

/** Reads a number from 0 to 100. */
export function parsePercent(text: string | undefined): number | undefined {
  return text !== undefined && /^\d{1,3}(\.\d+)?$/.test(text) && Number(text) <= 100 ? Number(text) : undefined
}
