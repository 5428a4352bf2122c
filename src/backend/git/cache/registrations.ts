/*
 * Runs the registrar for a path and gives callers a promise that resolves once registration ends,
 * fails or has taken 2000 ms, whichever comes first.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'

/** Finds a path's git directory and registers it. */
export type RepoPathRegistrar = (path: string) => Promise<void> | undefined

const registrationWaitMs = 2000

/** At most one registration per path; a slow one stops holding readers up, and no second one starts meanwhile. */
export class Registrations {
  readonly #pending = new Map<string, { wait?: Promise<void>; release?: () => void }>()

  ensure(path: string, registrar: RepoPathRegistrar): Promise<void> | undefined {
    const running = this.#pending.get(path)
    if (running) return running.wait
    const record: { wait?: Promise<void>; release?: () => void } = {}
    // Entered before the registrar runs, so that a nested call for the same path finds the record
    // and does not register again.
    this.#pending.set(path, record)
    const warn = (err: unknown) => Logger.warn(`Cache: registering '${path}' failed: ${errorMessage(err)}`)

    let registering: Promise<void> | undefined
    try {
      registering = registrar(path)
    } catch (err) {
      warn(err)
    }
    if (!registering) return void this.#pending.delete(path)

    const { promise, resolve } = Promise.withResolvers<void>()
    const release = () => {
      clearTimeout(timer)
      // Later callers now get undefined and go ahead, while the record itself stays and blocks a
      // second registration.
      delete record.wait
      resolve()
    }
    const timer = setTimeout(release, registrationWaitMs).unref()
    Object.assign(record, { wait: promise, release })
    void registering.catch(warn).then(() => {
      // After `clear`, a newer registration may hold this path, and its record must stay.
      if (this.#pending.get(path) === record) this.#pending.delete(path)
      release()
    })
    return promise
  }

  clear(): void {
    for (const { release } of this.#pending.values()) release?.()
    this.#pending.clear()
  }
}
