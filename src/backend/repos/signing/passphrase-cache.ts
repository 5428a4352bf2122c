import { inspect } from 'node:util'

/** Keeps passphrases by key id, in memory only. No text form shows what it holds. */
export class PassphraseCache {
  readonly #passphrases = new Map<string, string>()

  get(keyId: string): string | undefined {
    return this.#passphrases.get(keyId)
  }

  set(keyId: string, passphrase: string): void {
    this.#passphrases.set(keyId, passphrase)
  }

  invalidate(keyId: string): void {
    this.#passphrases.delete(keyId)
  }

  clear(): void {
    this.#passphrases.clear()
  }

  toString(): string {
    return '[PassphraseCache]'
  }

  [inspect.custom](): string {
    return `[PassphraseCache size=${this.#passphrases.size}]`
  }
}

export const createPassphraseCache = (): PassphraseCache => new PassphraseCache()
