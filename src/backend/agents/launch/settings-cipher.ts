import type { Secrets } from '#platform/services.ts'

/** Seals texts that are stored among the settings. */
export interface SettingsCipher {
  encrypt(text: string): string
  /** Fails when the value was sealed elsewhere or has been changed. */
  decrypt(sealed: string): string
}

export function createSettingsCipher(secrets: Pick<Secrets, 'encrypt' | 'decrypt'>): SettingsCipher {
  return {
    encrypt: (text) => secrets.encrypt(text).toString('base64'),
    decrypt: (sealed) => secrets.decrypt(Buffer.from(sealed, 'base64')),
  }
}
