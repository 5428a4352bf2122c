import { isRecord } from '#common/json/read.ts'
import { invalidRequest } from '#common/server/coded-error.ts'

/** `public`: anyone with the link. */
export const shareAccesses = ['public', 'organization'] as const
export type ShareAccess = (typeof shareAccesses)[number]

/** What a share link names. */
export interface TaskShareReference {
  draftId: string
  changesetId: string
  patchId: string
  /** The digest of the patch, in lower case. */
  sha256: string
  organizationId: string | null
  access: ShareAccess
}

const linkStart = 'orvane://task/import'
const maxLinkLength = 4096
/**
 * Sets the order of the fields in a link, and which of them may not occur twice.
 */
const referenceFields = ['draftId', 'changesetId', 'patchId', 'sha256', 'organizationId', 'access'] as const

export const isSha256 = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/i.test(value)

export function parseTaskShareReference(value: unknown): TaskShareReference {
  if (!isRecord(value)) throw invalidRequest('Task share reference must be an object')
  if (!isSha256(value.sha256)) throw invalidRequest('Task share sha256 must be a SHA-256 digest')

  /** Reads an id, which becomes part of a request's path. */
  const readId = (field: string): string => {
    const id = value[field]
    if (typeof id === 'string' && /^[\w-]{1,128}$/.test(id)) return id
    throw invalidRequest(`Task share ${field} must be an id`)
  }
  const ids = { draftId: readId('draftId'), changesetId: readId('changesetId'), patchId: readId('patchId') }
  // The organization may be missing for public access alone; one that is given must have the form
  // of an id even then.
  const organizationId = value.organizationId == null && value.access === 'public' ? null : readId('organizationId')
  const access = shareAccesses.find((known) => known === value.access)
  if (!access) throw invalidRequest('Task share access must be public or organization')
  // Lower case lets digests that differ in case alone compare as equal. Unknown fields of the
  // input are left behind.
  return { ...ids, sha256: value.sha256.toLowerCase(), organizationId, access }
}

export function parseTaskShareUrl(text: unknown): TaskShareReference {
  const url = typeof text === 'string' && text.length <= maxLinkLength ? URL.parse(text) : null
  if (!url) throw invalidRequest('Task share URL is invalid')
  if (`${url.protocol}//${url.host}${url.pathname}` !== linkStart || url.username || url.password || url.hash) {
    throw invalidRequest('Task share URL must use orvane://task/import')
  }
  // Has to come before `Object.fromEntries`, which would silently keep the last of two values.
  const repeated = referenceFields.find((field) => url.searchParams.getAll(field).length > 1)
  if (repeated) throw invalidRequest(`Task share URL repeats ${repeated}`)
  return parseTaskShareReference(Object.fromEntries(url.searchParams))
}

export function formatTaskShareUrl(reference: TaskShareReference): string {
  // A null has to be left out: written as the text `null`, it would pass as an id on the way back.
  const given = referenceFields.flatMap((field) => (reference[field] === null ? [] : [[field, reference[field]]]))
  return `${linkStart}?${new URLSearchParams(given)}`
}
