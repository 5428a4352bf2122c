import type { AskpassRequest } from '#common/remote/askpass-wire.ts'
import { SshAuthNeededError, SshOneTimeCodeUnsupportedError, SshPasswordChangeError } from '../ssh-errors.ts'
import type { RunSsh } from '../run-ssh.ts'
import { classifySshPrompt, needsPerson, type SshPromptClass } from './classify-prompt.ts'
import type { CredentialMemory, SessionPassphrases } from './credentials.ts'
import type { AskpassAnswer } from './relay-session.ts'
import { createTargetChecks, type SshTarget, type TargetChecks } from './target-checks.ts'

/** Decides the replies to one connection's questions. */
export interface Answerer {
  answer: (request: AskpassRequest) => Promise<AskpassAnswer>
  abortReason: () => Error | undefined
  /** To be called when a client has ended, as `AskpassPrompts` says. */
  spawnEnded: (pid: number, isRefused: boolean) => void
}

export interface AnswererOptions {
  storedPassword: string | undefined
  sessionPassphrases: SessionPassphrases | undefined
  target: SshTarget
  exec: RunSsh
}

/** Keeps the first reason for which a sign-in was given up. */
export function createAborts() {
  let reason: Error | undefined
  return {
    abortReason: () => reason,
    abort: (error: Error): AskpassAnswer => {
      reason ??= error
      return { abort: true }
    },
  }
}

export const undecided: AskpassAnswer = { abort: true, failed: true }

/**
 * Remembers what each client was told. When a client asks for the same again, the first answer was wrong. Keys begin
 * with the client's process id.
 */
export function createGivenAnswers() {
  const given = new Map<string, string>()
  const keyOf = (spawn: number | undefined, ...what: string[]) => [spawn ?? 'unknown', ...what].join('\n')
  return {
    find: (spawn: number | undefined, ...what: string[]) => given.get(keyOf(spawn, ...what)),
    note(answer: string, spawn: number | undefined, ...what: string[]): string {
      given.set(keyOf(spawn, ...what), answer)
      return answer
    },
    forget(pid: number): void {
      for (const key of given.keys()) if (key.startsWith(`${pid}\n`)) given.delete(key)
    },
  }
}

export const passphraseKeyOf = ({ kind, origin, keyPath }: SshPromptClass): string | undefined =>
  kind === 'passphrase' && origin === 'ssh' ? keyPath : undefined

/** Answers from what the person gave in this run. Never asks. */
export function sessionAnswerer(options: AnswererOptions): Answerer {
  const { storedPassword, sessionPassphrases: passphrases } = options
  const checks = createTargetChecks(options.target, options.exec)
  const { abort, abortReason } = createAborts()
  const given = createGivenAnswers()
  const password = createPasswordAnswer({ password: storedPassword, checks, abort })

  return {
    abortReason,
    spawnEnded(pid, isRefused) {
      given.forget(pid)
      password.spawnEnded(pid, isRefused)
    },
    async answer(request) {
      const { prompt, hint, spawn } = request
      const asked = classifySshPrompt(prompt, hint)
      const keyPath = passphraseKeyOf(asked)
      if (keyPath) {
        const refused = given.find(spawn, keyPath)
        if (refused !== undefined) {
          passphrases?.reject(keyPath, refused)
          return abort(new SshAuthNeededError(`the key ${keyPath} did not open`))
        }
        const passphrase = passphrases?.get(keyPath)
        return passphrase === undefined ? undefined : given.note(passphrase, spawn, keyPath)
      }
      if (asked.kind === 'password-change') return abort(new SshPasswordChangeError())
      const answer = await password.answer(request)
      if (answer !== undefined) return answer
      return needsPerson(asked) ? abort(new SshAuthNeededError()) : undefined
    },
  }
}

/**
 * Answers with the stored password, but only for the connection's own account, and never again once it was wrong: hosts
 * lock out those who keep trying.
 */
export function createPasswordAnswer({
  password,
  checks,
  abort,
}: {
  password: string | undefined
  checks: TargetChecks
  abort: (error: Error) => AskpassAnswer
}): Pick<Answerer, 'answer' | 'spawnEnded'> {
  const clients = new Set<number | undefined>()
  let isRejected = false
  return {
    async answer({ prompt, hint, spawn }) {
      if (!password) return undefined
      const isOwn = await checks.asksOwnPassword(prompt, hint)
      if (isOwn === 'unknown') return undecided
      if (!isOwn) return undefined
      isRejected ||= clients.has(spawn)
      if (isRejected) return abort(new SshAuthNeededError('the host did not accept the password'))
      clients.add(spawn)
      return password
    },
    spawnEnded(pid, isRefused) {
      isRejected ||= clients.delete(pid) && isRefused
    },
  }
}

/** Answers from what is stored and what the person typed while this connection was made. Never asks. */
export function connectAnswerer(options: AnswererOptions & { memory: CredentialMemory }): Answerer {
  const { abort, abortReason } = createAborts()
  const known = createKnownAnswers(options)

  return {
    abortReason,
    spawnEnded: known.spawnEnded,
    async answer({ prompt, hint, spawn }) {
      const asked = classifySshPrompt(prompt, hint)
      const keyPath = passphraseKeyOf(asked)
      if (keyPath) {
        if (options.memory.skippedKeys.has(keyPath)) return undefined
        if (known.rejectPassphrase(keyPath, spawn))
          return abort(new SshAuthNeededError(`the key ${keyPath} did not open`))
        return known.passphrase(keyPath, spawn)
      }
      if (asked.kind === 'otp') return abort(new SshOneTimeCodeUnsupportedError())
      if (asked.kind === 'password-change') return abort(new SshPasswordChangeError())
      if (asked.kind === 'password') {
        if (known.rejectPassword(spawn)) return abort(new SshAuthNeededError('the host did not accept the password'))
        const password = await known.password(asked, spawn)
        if (password === 'unknown') return undecided
        if (password) return password.value
      }
      return needsPerson(asked) ? abort(new SshAuthNeededError()) : undefined
    },
  }
}

/** The known secrets of a connection, without those that turned out to be wrong. */
export function createKnownAnswers(options: AnswererOptions & { memory: CredentialMemory }) {
  const { memory, storedPassword, sessionPassphrases } = options
  const checks = createTargetChecks(options.target, options.exec)
  const given = createGivenAnswers()

  const rejectPassword = (spawn: number | undefined): boolean => {
    const refused = given.find(spawn, 'password')
    if (refused === undefined) return false
    memory.rejectedPasswords.add(refused)
    return true
  }

  return {
    spawnEnded: (pid: number, isRefused: boolean): void => {
      if (isRefused) rejectPassword(pid)
      given.forget(pid)
    },
    isOwnAccount: ({ account }: SshPromptClass) => checks.isOwnAccount(account),

    /** Notes that the passphrase which this client was given doesn't open the key. False when it was given none. */
    rejectPassphrase(keyPath: string, spawn: number | undefined): boolean {
      const refused = given.find(spawn, 'passphrase', keyPath)
      if (refused === undefined) return false
      memory.rejectedPassphrases.getOrInsertComputed(keyPath, () => new Set()).add(refused)
      sessionPassphrases?.reject(keyPath, refused)
      return true
    },
    passphrase(keyPath: string, spawn: number | undefined): string | undefined {
      const rejected = memory.rejectedPassphrases.get(keyPath)
      const passphrase = [memory.passphrases.get(keyPath), sessionPassphrases?.get(keyPath)].find(
        (each) => each !== undefined && !rejected?.has(each),
      )
      return passphrase === undefined ? undefined : given.note(passphrase, spawn, 'passphrase', keyPath)
    },
    notePassphrase: (passphrase: string, keyPath: string, spawn: number | undefined) =>
      given.note(passphrase, spawn, 'passphrase', keyPath),

    rejectPassword,
    /** The password, for a question about the connection's own account only. */
    async password({ account }: SshPromptClass, spawn: number | undefined) {
      const isOwn = await checks.isOwnAccount(account)
      if (isOwn === 'unknown') return isOwn
      const candidates = isOwn ? [memory.password, storedPassword] : []
      const value = candidates.find((each) => each && !memory.rejectedPasswords.has(each))
      return value ? { value: given.note(value, spawn, 'password') } : undefined
    },
    notePassword: (password: string, spawn: number | undefined) => given.note(password, spawn, 'password'),
  }
}
