/*
 * Turns one question of an ssh client into an answer, an abort or a refusal to answer. The relay
 * session hands it to `answer`, which sorts it by kind and picks how to recall and remember a
 * reply. `askUnlessKnown` then tries what is known, waits in the queue and tries again before
 * `ask` opens a window. Handles with the same `memory` share that queue and its count of
 * dismissals, while abort reason, open questions and heard prompts belong to one handle.
 */
import { randomUUID } from 'node:crypto'
import { createKeyedQueue, type KeyedQueue } from '#common/async/keyed-queue.ts'
import type { AskpassRequest } from '#common/remote/askpass-wire.ts'
import { SshPasswordChangeError, SshPromptTimeoutError, SshSignInEndedError } from '../ssh-errors.ts'
import { createAborts, createGivenAnswers, createKnownAnswers, type AnswererOptions } from './answerers.ts'
import type { AskpassHandle } from './askpass-handle.ts'
import { classifySshPrompt, type SshPromptClass } from './classify-prompt.ts'
import type { CredentialMemory, SshPrompter, SshPromptRequest } from './credentials.ts'
import { openRelaySession, type AskpassAnswer } from './relay-session.ts'

export interface PromptingOptions extends AnswererOptions {
  prompter: SshPrompter
  memory: CredentialMemory
  connectionName: string
}

interface Turns {
  queue: KeyedQueue
  /**
   * Only goes up. A waiting question compares it with the value from its arrival: two that came at
   * 0 both end when the first is cancelled and makes it 1, but one that a new handle brings later
   * starts from 1 and is shown.
   */
  dismissed: number
}

/** The queue of questions for each memory: what several clients ask at once, the person is asked once. */
const turnsOf = new WeakMap<CredentialMemory, Turns>()

/**
 * Narrows the kind to those a window can show; `answer` has returned for the others before it
 * builds one.
 */
type Question = SshPromptClass & Pick<SshPromptRequest, 'kind' | 'wasRefused'>

/** Answers with what is known, and asks the person for the rest, one question after the other. */
export async function promptingAskpass(options: PromptingOptions): Promise<AskpassHandle | undefined> {
  const { prompter, memory, connectionName, storedPassword, sessionPassphrases } = options
  const { abort, abortReason } = createAborts()
  const known = createKnownAnswers(options)
  const heard = createGivenAnswers()
  const turns = turnsOf.getOrInsertComputed(memory, () => ({ queue: createKeyedQueue(), dismissed: 0 }))
  const watchers = new Set<() => void>()
  let openPrompts = 0
  let askedUser = false

  const countPrompts = (change: 1 | -1) => {
    openPrompts += change
    // Listeners get no value and also hear of a step from 1 to 2, where `isOpen` doesn't change.
    for (const tell of watchers) tell()
  }

  /** Asks the person, unless `recall` knows the answer. `take` remembers what the person says. */
  async function askUnlessKnown(
    question: Question,
    { prompt }: AskpassRequest,
    signal: AbortSignal,
    recall: () => Promise<string | undefined>,
    take: (value: string, remember: boolean) => void,
  ): Promise<AskpassAnswer> {
    const answer = await recall()
    if (answer !== undefined) return answer
    const { dismissed } = turns
    // Counted before the queue, so the hold is also open while a question waits behind another.
    countPrompts(1)
    try {
      return await turns.queue.run('', async () => {
        // The client may have ended while it waited; no window should open for it.
        if (signal.aborted) return undefined
        // Whoever dismissed one question doesn't want the next.
        const isOver = abortReason() !== undefined || turns.dismissed !== dismissed
        if (isOver || !prompter.isOpen()) return abort(new SshSignInEndedError())
        // The client ahead may have brought the answer: of two that ask for the same key's
        // passphrase, the second finds here what was typed for the first.
        return (await recall()) ?? ask(question, prompt, signal, take)
      })
    } finally {
      countPrompts(-1)
    }
  }

  async function ask(
    { kind, origin, account, keyPath, wasRefused }: Question,
    text: string,
    signal: AbortSignal,
    take: (value: string, remember: boolean) => void,
  ): Promise<AskpassAnswer> {
    askedUser = true
    const request: SshPromptRequest = {
      id: randomUUID(),
      kind,
      connectionName,
      origin,
      // The account in front is ssh's own.
      ...(kind === 'other' && { text: text.replace(/^\([^()]*\) /, '') }),
      ...(account && { account }),
      ...(keyPath && { keyPath }),
      ...(wasRefused && { wasRefused }),
    }
    const reply = await prompter.ask(request, signal)
    // The client that asked is gone, so its question was taken back, and nobody dismissed it.
    if (signal.aborted) return undefined
    if (reply.type === 'submit') {
      memory.typedAnswers += 1
      // Must come before the return, which lets the next in the queue look for this value.
      take(reply.value, reply.remember)
      return reply.value
    }
    if (reply.type === 'skip-key') {
      // Later clients with this memory are declined for the key without a window. Nothing counts
      // as dismissed, so the sign-in can go on by other means.
      if (keyPath) memory.skippedKeys.add(keyPath)
      return undefined
    }
    // A question that ran out of time counts too, so those behind it don't each wait as long.
    turns.dismissed += 1
    return abort(
      reply.type === 'expired' ? new SshPromptTimeoutError() : new SshSignInEndedError('the sign-in was cancelled'),
    )
  }

  async function answer(request: AskpassRequest, signal: AbortSignal): Promise<AskpassAnswer> {
    const { prompt, hint, spawn } = request
    // Looked up before it is noted, or a first question would find itself and count as refused.
    const wasRefused = heard.find(spawn, prompt) !== undefined
    heard.note('', spawn, prompt)
    const asked = { ...classifySshPrompt(prompt, hint), wasRefused }
    const { kind } = asked
    switch (kind) {
      case 'presence':
      case 'confirm':
      case 'host-key':
        return undefined
      case 'password-change':
        return abort(new SshPasswordChangeError())
      case 'passphrase': {
        const { keyPath } = asked
        // Without a path nothing can be recalled or stored, so the person is simply asked below.
        if (!keyPath) break
        if (memory.skippedKeys.has(keyPath)) return undefined
        // Has to precede `recall`, so that a passphrase which just failed for this client isn't
        // offered again.
        known.rejectPassphrase(keyPath, spawn)
        const recall = async () => known.passphrase(keyPath, spawn)
        return askUnlessKnown({ ...asked, kind }, request, signal, recall, (value, remember) => {
          known.notePassphrase(value, keyPath, spawn)
          memory.passphrases.set(keyPath, value)
          if (remember) sessionPassphrases?.set(keyPath, value)
        })
      }
      case 'password': {
        known.rejectPassword(spawn)
        // An `unknown` account counts as foreign: the stored password stays back, and what is
        // typed isn't kept.
        const isOwn = (await known.isOwnAccount(asked)) === true
        const recall = async () => {
          const password = isOwn ? await known.password(asked, spawn) : undefined
          return typeof password === 'object' ? password.value : undefined
        }
        // The client before may have had no further try.
        const question = { ...asked, kind, wasRefused: wasRefused || (isOwn && memory.rejectedPasswords.size > 0) }
        return askUnlessKnown(question, request, signal, recall, (value) => {
          // That of a host on the way there is good for this client alone.
          if (!isOwn) return
          known.notePassword(value, spawn)
          // `remember` isn't used here: the password lasts no longer than this memory.
          memory.password = value
        })
      }
      case 'otp':
        memory.askedOneTimeCode = true
    }
    // Codes, PINs and free questions are put to the person each time, and their answers aren't
    // stored.
    const recallNothing = async () => undefined
    return askUnlessKnown({ ...asked, kind }, request, signal, recallNothing, () => {})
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
        spawnEnded(pid, isRefused) {
          known.spawnEnded(pid, isRefused)
          // Otherwise a new client with the same process id would have its first question shown as
          // refused.
          heard.forget(pid)
        },
      },
      // Closing destroys the sockets, which fires their signals and so withdraws a question still
      // on show.
      cleanup: () => session.close(),
    }
  )
}
