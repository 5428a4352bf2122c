import type { ZodType } from 'zod'
import { isText } from '#common/json/checks.ts'
import { isRecord, parseJson, textOf } from '#common/json/read.ts'
import { parseCloudConnectionRows } from '#common/providers/cloud-connection-rows.ts'
import { PendingRegistrationStorageError } from './errors.ts'
import { cancelledAttemptSchema, distinct, pendingRegistrationSchema, type Owner } from './records.ts'

/**
 * Stores the owner records. Each operation fails with `PendingRegistrationStorageError` while the stored text can't be
 * opened or written.
 */
export interface OwnerStore {
  /**
   * The owner record with an id. It is always the same object, so that the late outcome of an upload reaches the record
   * that is in use.
   */
  get(ownerId: string): Owner | undefined
  find(fingerprint: string): Owner | undefined
  save(owner: Owner): void
  /** Changes the owner and saves it. When that fails, the owner and its records are put back as they were. */
  change(owner: Owner, apply: () => void): void
}

/** Stores the encrypted text of all owner records. */
export interface OwnerMedium {
  read(): string | undefined
  write(text: string): void
}

/** The stored form. Unreadable parts are written back as they were, because a newer version may have written them. */
interface StoredOwners {
  owners: Map<string, { owner: Owner; unreadable: { pending: unknown[]; cancelledAttempts: unknown[] } }>
  unreadableOwners: unknown[]
}

export function createOwnerStore(medium: OwnerMedium): OwnerStore {
  let stored: StoredOwners | undefined
  const open = () => (stored ??= orStorageError(() => readOwners(medium.read())))

  function save(owner: Owner) {
    const { owners, unreadableOwners } = open()
    const unreadable = owners.get(owner.id)?.unreadable ?? { pending: [], cancelledAttempts: [] }
    const next = new Map(owners).set(owner.id, { owner, unreadable })
    const entries = [...next.values()].map((entry) => ({
      ...entry.owner,
      pending: [...entry.owner.pending, ...entry.unreadable.pending],
      cancelledAttempts: [...(entry.owner.cancelledAttempts ?? []), ...entry.unreadable.cancelledAttempts],
    }))
    orStorageError(() => medium.write(JSON.stringify([...entries, ...unreadableOwners])))
    owners.set(owner.id, { owner, unreadable })
  }

  return {
    get: (ownerId) => open().owners.get(ownerId)?.owner,
    find: (fingerprint) =>
      [...open().owners.values()].find(({ owner }) => owner.fingerprints.includes(fingerprint))?.owner,
    save,
    change(owner, apply) {
      // Work in flight holds on to single registrations, so they are restored in place.
      const { pending, cancelledAttempts = [], ...rest } = owner
      const records = [...pending, ...cancelledAttempts].map((record) => [record, structuredClone(record)] as const)
      const before = { ...structuredClone(rest), pending: [...pending], cancelledAttempts: [...cancelledAttempts] }
      try {
        apply()
        save(owner)
      } catch (err) {
        for (const [record, copy] of [...records, [owner, before] as const]) {
          for (const key of Object.keys(record)) Reflect.deleteProperty(record, key)
          Object.assign(record, copy)
        }
        throw err
      }
    },
  }
}

function orStorageError<Value>(use: () => Value): Value {
  try {
    return use()
  } catch (err) {
    throw new PendingRegistrationStorageError(err)
  }
}

function readOwners(text: string | undefined): StoredOwners {
  const entries = text === undefined ? [] : parseJson(text)
  if (!Array.isArray(entries)) throw new Error('The stored owners are no list')
  const { owners, unreadableOwners }: StoredOwners = { owners: new Map(), unreadableOwners: [] }
  for (const entry of entries as unknown[]) {
    const {
      id: storedId,
      pending,
      cancelledAttempts = [],
      cloud,
      cloudKnown,
      fingerprints,
    } = isRecord(entry) ? entry : {}
    const id = textOf(storedId)
    if (!id || !Array.isArray(pending) || !Array.isArray(cancelledAttempts)) {
      unreadableOwners.push(entry)
      continue
    }
    const { owner, unreadable } = owners.get(id) ?? {
      owner: { id, fingerprints: [], cloud: [], pending: [] } as Owner,
      unreadable: { pending: [], cancelledAttempts: [] },
    }
    owners.set(id, { owner, unreadable })

    const rows = parseCloudConnectionRows(cloud)
    if (rows && owner.cloud.length === 0 && owner.cloudKnown === undefined) {
      owner.cloud = rows
      if (typeof cloudKnown === 'boolean') owner.cloudKnown = cloudKnown
    }
    if (rows && cloudKnown === false) owner.cloudKnown = false
    if (Array.isArray(fingerprints))
      owner.fingerprints = distinct(...owner.fingerprints, ...fingerprints.filter(isText))
    addRecords(pending, pendingRegistrationSchema, owner.pending, unreadable.pending, (record) => record.id)
    const attempts = (owner.cancelledAttempts ??= [])
    addRecords(cancelledAttempts, cancelledAttemptSchema, attempts, unreadable.cancelledAttempts, JSON.stringify)
  }
  return { owners, unreadableOwners }
}

function addRecords<Parsed>(
  values: unknown[],
  schema: ZodType<Parsed>,
  records: Parsed[],
  unreadable: unknown[],
  identity: (record: Parsed) => string,
): void {
  for (const value of values) {
    const parsed = schema.safeParse(value)
    if (!parsed.success) unreadable.push(value)
    else if (!records.some((record) => identity(record) === identity(parsed.data))) records.push(parsed.data)
  }
}
