import { randomUUID } from 'node:crypto'
import type { AskpassRequest } from '#common/remote/askpass-wire.ts'
import { SshPasswordChangeError, SshPromptTimeoutError, SshSignInEndedError } from '../ssh-errors.ts'
import { createAborts, createKnownAnswers, passphraseKeyOf, type AnswererOptions } from './answerers.ts'
import type { AskpassHandle } from './askpass-handle.ts'
import { classifySshPrompt, type SshPromptClass } from './classify-prompt.ts'
import type { CredentialMemory, SshPromptAnswer, SshPrompter, SshPromptRequest } from './credentials.ts'
import { openRelaySession, type AskpassAnswer } from './relay-session.ts'

export interface PromptingOptions extends AnswererOptions {
  prompter: SshPrompter
  memory: CredentialMemory
  connectionName: string
}

/** Answers what is known, and asks the person for the rest, one question after the other. */
export async function promptingAskpass(options: PromptingOptions): Promise<AskpassHandle | undefined> {
  const { prompter, memory, connectionName, storedPassword, sessionPassphrases } = options
  const { abort, abortReason } = createAborts()
  const known = createKnownAnswers(options)
  const watchers = new Set<() => void>()
  let openPrompts = 0
  let askedUser = false

  async function ask(
    { kind, origin, account, keyPath }: SshPromptClass & { kind: SshPromptRequest['kind'] },
    text: string,
    signal: AbortSignal,
  ): Promise<SshPromptAnswer> {
    const request: SshPromptRequest = {
      id: randomUUID(),
      kind,
      connectionName,
      origin,
      ...(kind === 'other' && { text }),
      ...(account && { account }),
      ...(keyPath && { keyPath }),
    }
    const count = (change: 1 | -1) => {
      openPrompts += change
      for (const tell of watchers) tell()
    }
    askedUser = true
    count(1)
    try {
      return await prompter.ask(request, signal)
    } finally {
      count(-1)
    }
  }

  /** The person's own answer, or what is to become of the question without one. */
  async function askFor(
    asked: SshPromptClass & { kind: SshPromptRequest['kind'] },
    { prompt }: AskpassRequest,
    signal: AbortSignal,
    take: (value: string, remember: boolean) => void,
  ): Promise<AskpassAnswer> {
    if (!prompter.isOpen()) return abort(new SshSignInEndedError())
    const reply = await ask(asked, prompt, signal)
    // The client that asked is gone, so its question was taken back, and nobody dismissed it.
    if (signal.aborted) return undefined
    if (reply.type === 'cancel') return abort(new SshSignInEndedError('the sign-in was cancelled'))
    if (reply.type === 'expired') return abort(new SshPromptTimeoutError())
    if (reply.type === 'skip-key') {
      if (asked.keyPath) memory.skippedKeys.add(asked.keyPath)
      return undefined
    }
    memory.typedAnswers += 1
    take(reply.value, reply.remember)
    return reply.value
  }

  async function answer(request: AskpassRequest, signal: AbortSignal): Promise<AskpassAnswer> {
    const { prompt, hint, spawn } = request
    const asked = classifySshPrompt(prompt, hint)
    const { kind } = asked
    const keyPath = passphraseKeyOf(asked)
    switch (kind) {
      case 'presence':
      case 'confirm':
      case 'host-key':
        return undefined
      case 'password-change':
        return abort(new SshPasswordChangeError())
      case 'passphrase':
        if (keyPath) {
          if (memory.skippedKeys.has(keyPath)) return undefined
          known.rejectPassphrase(keyPath, spawn)
          const passphrase = known.passphrase(keyPath, spawn)
          if (passphrase !== undefined) return passphrase
        }
        return askFor({ ...asked, kind }, request, signal, (value, remember) => {
          if (!keyPath) return
          known.notePassphrase(value, keyPath, spawn)
          memory.passphrases.set(keyPath, value)
          if (remember) sessionPassphrases?.set(keyPath, value)
        })
      case 'password': {
        known.rejectPassword(spawn)
        const isOwn = await known.isOwnAccount(asked)
        const password = isOwn === true ? await known.password(asked, spawn) : undefined
        if (password && password !== 'unknown') return password.value
        return askFor({ ...asked, kind }, request, signal, (value) => {
          // That of a host on the way there is good for this client alone.
          if (isOwn !== true) return
          known.notePassword(value, spawn)
          memory.password = value
        })
      }
      default:
        if (kind === 'otp') memory.askedOneTimeCode = true
        return askFor({ ...asked, kind }, request, signal, () => {})
    }
  }

  const session = await openRelaySession(answer)
  return (
    session && {
      password: storedPassword ?? '',
      env: session.env,
      sshOpts: [],
      mayAskUser: () => prompter.isOpen(),
      prompts: {
        isOpen: () => openPrompts > 0,
        watch(listener) {
          watchers.add(listener)
          return () => void watchers.delete(listener)
        },
        askedUser: () => askedUser,
        abortReason,
        spawnEnded: known.spawnEnded,
      },
      cleanup: () => session.close(),
    }
  )
}
