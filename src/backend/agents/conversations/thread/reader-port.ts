/*
 * Carries calls to a conversation reader over a message port. The client gives each call an id and
 * keeps its promise in `pending`; the serving end runs the named method and posts the value or an
 * error text under the same id, so answers may come in any order. When the port closes, the open
 * calls and all later ones are rejected with `ReaderEndedError`.
 */
import type { MessagePort } from 'node:worker_threads'
import { errorMessage } from '#common/text/error-message.ts'
import type { ConversationReader } from '../told-record.ts'
import type { ReaderAnswer, ReaderCall } from './protocol.ts'

/** Answers whoever holds the port's other end. */
export function serveReader(reader: ConversationReader, port: MessagePort): void {
  port.on('message', async ({ id, name, args }: ReaderCall) => {
    let answer: ReaderAnswer
    try {
      // The method is called detached from `reader`, so it must not depend on `this`.
      const ask = reader[name] as (...given: typeof args) => Promise<unknown>
      answer = { id, value: await ask(...args) }
    } catch (err) {
      answer = { id, error: errorMessage(err) }
    }
    port.postMessage(answer)
  })
}

/** A conversation has ended the thread that reads; the next question starts another. */
export class ReaderEndedError extends Error {
  override name = 'ReaderEndedError'
}

/** The reader as its followers see it, in whatever thread they are. */
export function createReaderClient(port: MessagePort, onEnded = () => {}): ConversationReader & { close(): void } {
  const pending = new Map<number, { resolve: (value: never) => void; reject: (err: Error) => void }>()
  let lastId = 0
  let isClosed = false
  const ended = () => new ReaderEndedError('the reader of conversations ended')

  port.on('message', (answer: ReaderAnswer) => {
    const call = pending.get(answer.id)
    pending.delete(answer.id)
    if (pending.size === 0) port.unref()
    if ('error' in answer) call?.reject(new Error(answer.error))
    else call?.resolve(answer.value as never)
  })
  port.on('close', () => {
    // Set before `onEnded`, so a call made from inside it is rejected at once. The waiting calls
    // are rejected only after `onEnded` has run.
    isClosed = true
    onEnded()
    for (const { reject } of pending.values()) reject(ended())
    pending.clear()
  })
  port.unref()

  const ask =
    <Name extends keyof ConversationReader>(name: Name) =>
    (...args: Parameters<ConversationReader[Name]>) => {
      if (isClosed) return Promise.reject(ended())
      const { promise, resolve, reject } = Promise.withResolvers<never>()
      const id = (lastId += 1)
      pending.set(id, { resolve, reject })
      // The port keeps the process alive only while an answer is due; the last answer releases it
      // again.
      port.ref()
      port.postMessage({ id, name, args })
      return promise
    }

  return {
    read: ask('read'),
    look: ask('look'),
    seal: ask('seal'),
    listChanges: ask('listChanges'),
    close: () => port.close(),
  }
}
