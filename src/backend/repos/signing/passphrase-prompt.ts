import type { PassphraseRequest } from '#common/git/signing.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { GpgCancelledError } from '../errors/signing-errors.ts'

/** Carries the question for a passphrase to the pages, and their answer back. */
export interface PassphrasePrompt {
  /** Null when the person declined. The signal withdraws the prompt. */
  open(
    sessionId: string,
    originatorId: string,
    request: PassphraseRequest,
    signal?: AbortSignal,
  ): Promise<string | null>
  /** A prompt that is not open is ignored. */
  resolve(sessionId: string, passphrase: string | null): void
}

const promptTimeLimitMs = 5 * 60_000
/** A page that was cut off for a moment has missed the request, and nothing else would tell it. */
const repeatMs = 2_000

export function createPassphrasePrompt(events: BackendEventEmitter): PassphrasePrompt {
  const prompts = new Map<string, (passphrase: string | null) => void>()

  return {
    open: (sessionId, originatorId, request, signal) =>
      new Promise((resolve, reject) => {
        const close = () => {
          prompts.delete(sessionId)
          clearTimeout(timer)
          clearInterval(repeat)
          signal?.removeEventListener('abort', cancel)
        }
        const withdraw = (reason: string, message?: string) => {
          close()
          events.emit('gpg-passphrase-cancelled', { sessionId, originatorId, reason })
          reject(new GpgCancelledError(message))
        }
        const cancel = () => withdraw('cancelled')
        if (signal?.aborted) return reject(new GpgCancelledError())

        const timer = setTimeout(
          () => withdraw('timeout', 'GPG passphrase prompt timed out'),
          promptTimeLimitMs,
        ).unref()
        signal?.addEventListener('abort', cancel)
        prompts.set(sessionId, (passphrase) => {
          close()
          resolve(passphrase)
        })
        const announce = () => events.emit('gpg-passphrase-requested', { sessionId, originatorId, ...request })
        const repeat = setInterval(announce, repeatMs).unref()
        announce()
      }),

    resolve: (sessionId, passphrase) => prompts.get(sessionId)?.(passphrase),
  }
}
