import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

export interface ExpiringToken {
  token: string
  /** Milliseconds since 1970; null for a token that doesn't expire. */
  expiresAt: number | null
}

/** The token of the profile's own sign-in. */
export interface StoredToken {
  read(): ExpiringToken | null
  write(token: ExpiringToken): void
  clear(): void
}

/** The name of the token's file in a profile's data folder. */
export const storedTokenFileName = 'account-token'

const storedForm = z.object({ token: z.string().min(1), expiresAt: z.number().nullable() })

/** Keeps the token encrypted and in a file of its own, since every page may read all settings. */
export function createStoredToken({
  dataDir,
  secrets,
  logger,
}: {
  dataDir: string
  secrets: { encrypt(text: string): Buffer; decrypt(sealed: Buffer): string }
  logger: ScopedLogger
}): StoredToken {
  const path = join(dataDir, storedTokenFileName)
  let known: ExpiringToken | null | undefined

  function load(): ExpiringToken | null {
    try {
      return storedForm.safeParse(parseJson(secrets.decrypt(readFileSync(path)))).data ?? null
    } catch (err) {
      // The file stays: a keyring that is locked now may open it at the next start.
      if (!isMissing(err)) logger.warn('the stored account token cannot be read', { err })
      return null
    }
  }

  return {
    read: () => (known === undefined ? (known = load()) : known),
    write(token) {
      replacePrivateFileSync(path, secrets.encrypt(JSON.stringify(token)))
      known = token
    },
    clear() {
      rmSync(path, { force: true })
      known = null
    },
  }
}

/** While the account service has no address, a token stored earlier is neither used nor touched. */
export const ignoredStoredToken: StoredToken = { read: () => null, write() {}, clear() {} }
