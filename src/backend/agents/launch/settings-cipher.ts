import type { Secrets } from '#platform/services.ts'

/** Seals texts that are stored among the settings. */
export interface SettingsCipher {
  encrypt(text: string): string
  /** Decrypts a text. Fails with a `LockedKeyError` when that may work later, or with another error for good. */
  decrypt(sealed: string): string
  unlock: Secrets['unlock']
}

export function createSettingsCipher(secrets: Pick<Secrets, 'encrypt' | 'decrypt' | 'unlock'>): SettingsCipher {
  return {
    encrypt: (text) => secrets.encrypt(text).toString('base64'),
    decrypt: (sealed) => secrets.decrypt(Buffer.from(sealed, 'base64')),
    unlock: (options) => secrets.unlock(options),
  }
}
