import { recordOf, textOf } from '#common/json/read.ts'
import type { ProviderAccountRecord } from '#common/providers/provider-records.ts'
import type { AzureIdentityRef } from './wire.ts'

/** The person in a work item's field. Old servers send a bare name there. */
export function toAzureIdentity(value: unknown): ProviderAccountRecord | null {
  if (typeof value === 'string') {
    return value.trim() ? { id: value, name: value, username: value, email: null, avatarUrl: null, url: null } : null
  }
  const identity = recordOf(value)
  const id = textOf(identity?.id)
  if (!id?.trim()) return null
  return {
    id,
    name: textOf(identity?.uniqueName) ?? null,
    username: textOf(identity?.displayName) ?? null,
    email: null,
    avatarUrl: textOf(recordOf(recordOf(identity?._links)?.avatar)?.href) ?? null,
    url: null,
  }
}

/** The author or a reviewer of a pull request, or the author of a comment. */
export function toParticipantRecord(identity: AzureIdentityRef): ProviderAccountRecord {
  return {
    id: identity.id,
    name: identity.displayName ?? null,
    username: identity.uniqueName ?? null,
    email: null,
    avatarUrl: identity._links?.avatar?.href ?? identity.imageUrl ?? null,
    url: null,
  }
}
