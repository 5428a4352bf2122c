import { neverHeld } from '#backend/remote/remote-executor.ts'
import { SshAuthNeededError, SshSignInEndedError } from '../ssh-errors.ts'
import { runSsh, type RunSsh } from '../run-ssh.ts'
import {
  connectAnswerer,
  createAborts,
  createPasswordAnswer,
  sessionAnswerer,
  type Answerer,
  type AnswererOptions,
} from './answerers.ts'
import { findAskpassFolder } from './askpass-folder.ts'
import type { AskpassHandle } from './askpass-handle.ts'
import { classifySshPrompt, needsPerson } from './classify-prompt.ts'
import type { CredentialMemory } from './credentials.ts'
import { openRelaySession } from './relay-session.ts'
import { createTargetChecks, type SshTarget } from './target-checks.ts'

// Each of these answers nothing where ssh has no way to ask us.

/** Lets the client ask twice. The second question tells us that the password was wrong, and isn't answered. */
const storedPasswordOptions = ['-o', 'NumberOfPasswordPrompts=2'] as const

const helperWaitMs = 5_000

/**
 * Waits until ssh clients can ask us. To be called before a stored password is used: without the askpass program it
 * would reach nobody.
 */
export async function waitForAskpassHelper({
  signal,
  timeoutMs = helperWaitMs,
}: { signal?: AbortSignal; timeoutMs?: number } = {}): Promise<void> {
  if (signal?.aborted) return
  const limit = AbortSignal.timeout(timeoutMs)
  const ended = signal ? AbortSignal.any([signal, limit]) : limit
  const aborted = new Promise<void>((resolve) => ended.addEventListener('abort', () => resolve(), { once: true }))
  await Promise.race([findAskpassFolder(), aborted])
}

interface PasswordOptions {
  target: SshTarget
  exec: RunSsh
}

/** Answers with the connection's password, and nothing else. */
export async function passwordAskpass(
  password: string,
  { target, exec }: PasswordOptions,
): Promise<AskpassHandle | undefined> {
  const { abort, abortReason } = createAborts()
  const stored = createPasswordAnswer({ password, checks: createTargetChecks(target, exec), abort })
  return openHandle(password, storedPasswordOptions, {
    abortReason,
    spawnEnded: (...end) => stored.spawnEnded(...end),
    async answer(request) {
      const answer = await stored.answer(request)
      if (answer !== undefined) return answer
      return needsPerson(classifySshPrompt(request.prompt, request.hint)) ? abort(new SshAuthNeededError()) : undefined
    },
  })
}

/** `passwordAskpass` for a command that signs in by itself. Nothing when no password is stored. */
export async function storedPasswordAskpass(
  target: SshTarget,
  password: string | undefined,
  signal?: AbortSignal,
): Promise<AskpassHandle | undefined> {
  if (!password) return undefined
  await waitForAskpassHelper(signal && { signal })
  return passwordAskpass(password, { target, exec: runSsh })
}

/** Answers with what the person has typed since Orvane started. */
export async function sessionAnswersAskpass(options: AnswererOptions): Promise<AskpassHandle | undefined> {
  const { storedPassword = '' } = options
  return openHandle(storedPassword, storedPassword ? storedPasswordOptions : [], sessionAnswerer(options))
}

/** Answers with what the person typed while this connection was made, so that only its first command asks. */
export async function connectAnswersAskpass(
  options: AnswererOptions & { memory: CredentialMemory },
): Promise<AskpassHandle | undefined> {
  return openHandle(options.storedPassword ?? '', [], connectAnswerer(options))
}

/** Answers for a master connection that is made while nobody is there to ask. */
export async function masterAskpass({
  password,
  target,
  exec,
}: PasswordOptions & { password: string | undefined }): Promise<AskpassHandle | undefined> {
  const { abort, abortReason } = createAborts()
  const stored = createPasswordAnswer({ password, checks: createTargetChecks(target, exec), abort })
  const handle = await openHandle(password ?? '', password ? storedPasswordOptions : [], {
    abortReason,
    spawnEnded: (...end) => stored.spawnEnded(...end),
    async answer(request) {
      const answer = await stored.answer(request)
      if (answer !== undefined) return answer
      const asked = classifySshPrompt(request.prompt, request.hint)
      return needsPerson(asked) ? abort(new SshSignInEndedError()) : undefined
    },
  }).catch((err: unknown) => {
    console.error('[ssh:askpass] a master askpass session could not be opened:', err)
    return undefined
  })
  return handle && !password ? { ...handle, keepsBatchMode: true } : handle
}

async function openHandle(
  password: string,
  sshOpts: readonly string[],
  { answer, abortReason, spawnEnded }: Answerer,
): Promise<AskpassHandle | undefined> {
  const session = await openRelaySession(answer)
  if (!session) return undefined
  return {
    password,
    env: session.env,
    sshOpts,
    prompts: { ...neverHeld, askedUser: () => false, abortReason, spawnEnded },
    cleanup: () => session.close(),
  }
}
