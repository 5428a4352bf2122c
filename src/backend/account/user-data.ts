import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { AccountHttpError, type AccountHttp } from './account-http.ts'
import { wrapToken, type Credential, type CredentialSource } from './credential.ts'

/** A small JSON document that belongs to the signed-in person. Reads and updates run strictly one after another. */
export interface UserDataStore {
  /** Answers the document, and the credential with which it was read, for the update that follows. */
  read(): Promise<{ document: JsonRecord; credential: Credential }>
  /**
   * Replaces the document by what `change` answers; nothing is written when it answers nothing. Answers the document as
   * it stands afterwards.
   */
  update(
    change: (document: JsonRecord) => JsonRecord | undefined,
    options?: { credential?: Credential },
  ): Promise<JsonRecord>
}

/** Where the document is kept, and for whom. */
export interface UserDataHome {
  readCredential(): Credential | undefined
  load(credential: Credential): Promise<JsonRecord>
  save(document: JsonRecord, credential: Credential): Promise<void>
}

export class CredentialMovedError extends CodedError {
  override name = 'CredentialMovedError'

  constructor() {
    super('credential_moved', 'The sign-in changed meanwhile, so nothing was saved. Try again.', { kind: 'conflict' })
  }
}

export function createUserDataStore(home: UserDataHome): UserDataStore {
  const queue = createKeyedQueue()

  function requireCredential(expected: Credential | undefined): Credential {
    const current = home.readCredential()
    if (expected && current?.tenure !== expected.tenure) throw new CredentialMovedError()
    if (!current) throw new CodedError('not_signed_in', 'Not authenticated in app', { kind: 'conflict' })
    return current
  }

  async function read(expected?: Credential) {
    const credential = requireCredential(expected)
    const document = await home.load(credential)
    return { document, credential: requireCredential(credential) }
  }

  return {
    read: () => queue.run('document', read),
    update: (change, options) =>
      queue.run('document', async () => {
        const { document, credential } = await read(options?.credential)
        const changed = change(document)
        requireCredential(credential)
        if (changed) await home.save(changed, credential)
        return changed ?? document
      }),
  }
}

const userDataPath = 'v1/user-data'
const userDataTimeoutMs = 10_000

export function accountUserData({ holders, http }: { holders: CredentialSource; http: AccountHttp }): UserDataHome {
  async function inTime<Answer>(request: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
    const limit = new AbortController()
    const timer = setTimeout(() => limit.abort(new Error('The user data request timed out')), userDataTimeoutMs)
    return request(limit.signal).finally(() => clearTimeout(timer))
  }
  return {
    readCredential: () => holders.getServedCredential(),
    async load({ token }) {
      try {
        const answer = await inTime((signal) => http.fetchJson(userDataPath, { signal }, token))
        return recordOf(recordOf(recordOf(answer)?.data)?.data) ?? {}
      } catch (err) {
        if (err instanceof AccountHttpError && err.status === 404) return {}
        throw err
      }
    },
    async save(data, { token }) {
      const body = JSON.stringify({ data })
      const response = await inTime((signal) => http.send(userDataPath, { method: 'POST', body, signal }, token))
      await response.body?.cancel()
      if (!response.ok) throw new AccountHttpError(userDataPath, response.status)
    },
  }
}

const localUserDataKey = 'account.localUserData'
const localCredential: Credential = { tenure: 0, token: wrapToken('') }

/** While the account service has no address, the document is kept in the profile. */
export const profileUserData = (db: Pick<AppDatabase, 'getSettingParsed' | 'setSetting'>): UserDataHome => ({
  readCredential: () => localCredential,
  load: async () => recordOf(db.getSettingParsed(localUserDataKey)) ?? {},
  save: async (document) => db.setSetting(localUserDataKey, JSON.stringify(document)),
})
