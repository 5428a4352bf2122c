import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { startVoiceWorker } from '#ui/voice/workers/start-worker.ts'
import type { DownloadFailure } from '#ui/voice/models/download-files.ts'
import { VoiceCancelledError, VoiceTimeoutError, VoiceWorkerError, type VoiceRequest } from './engine-client.ts'
import { toHostCachedWorkerUrl } from './host-worker.ts'

interface Message {
  type: string
  requestId?: string
}

type Unsent<Request> = Request extends { requestId: string } ? Omit<Request, 'requestId'> : never
type Unasked<Request> = Request extends { requestId: string } ? never : Request

interface AskOptions<Reply> {
  /** A worker that sends nothing for this long counts as stuck. */
  patienceMs?: number
  /** Gets the messages that come before the answer, such as progress. */
  onNews?: (reply: Reply) => void
}

const newsTypes = new Set(['progress', 'heartbeat', 'partial'])

/**
 * Sends requests to one voice worker. The worker starts with the first request; after it has died, the next request
 * starts another.
 */
export function createWorkerClient<Request extends Message, Reply extends Message>(
  name: Parameters<typeof startVoiceWorker>[0],
) {
  interface Waiting {
    hear: (reply: Reply) => void
    fail: (error: Error) => void
  }
  const waiting = new Map<string, Waiting>()
  const told = new ListenerSet<Reply>()
  const died = new ListenerSet<Error>()
  let worker: Worker | undefined
  let lastRequest = 0

  function end(error: Error): void {
    worker?.terminate()
    worker = undefined
    for (const { fail } of waiting.values()) fail(error)
    waiting.clear()
    died.call(error)
  }

  function start(): Worker {
    const started = startVoiceWorker(name, (url) =>
      toHostCachedWorkerUrl(url, getHostBridge(), (reason, answer) =>
        pageLog('voice', 'the application answered no address for a speech worker', { reason, answer }, 'warn'),
      ),
    )
    started.addEventListener('message', ({ data }: MessageEvent<Reply>) => {
      if (data.requestId === undefined) told.call(data)
      else waiting.get(data.requestId)?.hear(data)
    })
    started.addEventListener('error', (event) => {
      if (worker === started) end(new Error(event.message || 'The speech model stopped working'))
    })
    return started
  }

  const send = (message: Request) => {
    worker ??= start()
    worker.postMessage(message)
  }

  return {
    /** Sends a message that has no answer. */
    send: (message: Unasked<Request>): void => send(message),
    /** Resolves with the answer of the type `done`. */
    ask<Type extends Reply['type']>(
      request: Unsent<Request>,
      done: Type,
      { patienceMs, onNews }: AskOptions<Reply> = {},
    ): VoiceRequest<Extract<Reply, { type: Type }>> {
      const requestId = `${name}-${++lastRequest}`
      const { promise, resolve, reject } = Promise.withResolvers<Extract<Reply, { type: Type }>>()
      let timer: ReturnType<typeof setTimeout> | undefined
      const wait = () => {
        clearTimeout(timer)
        if (patienceMs !== undefined) timer = setTimeout(() => end(new VoiceTimeoutError()), patienceMs)
      }
      const settle = (how: () => void) => {
        clearTimeout(timer)
        waiting.delete(requestId)
        how()
      }
      waiting.set(requestId, {
        fail: (error) => settle(() => reject(error)),
        hear(reply) {
          if (newsTypes.has(reply.type)) {
            wait()
            onNews?.(reply)
          } else if (reply.type === done) settle(() => resolve(reply as Extract<Reply, { type: Type }>))
          else if (reply.type === 'cancelled') settle(() => reject(new VoiceCancelledError()))
          else {
            const { message = reply.type, reason } = reply as { message?: string; reason?: DownloadFailure }
            settle(() => reject(new VoiceWorkerError(message, reason)))
          }
        },
      })
      wait()
      try {
        send({ ...request, requestId } as unknown as Request)
      } catch (err) {
        settle(() => reject(err as Error))
      }
      return {
        requestId,
        result: promise,
        cancel() {
          if (!waiting.has(requestId)) return
          settle(() => reject(new VoiceCancelledError()))
          send({ type: 'cancel', requestId: `${requestId}-cancel`, targetRequestId: requestId } as unknown as Request)
        },
      }
    },
    /** Subscribes to messages that answer no request. */
    subscribe: told.add,
    /** Subscribes to the end of the worker, whether it died or was ended. */
    onEnd: died.add,
    isRunning: () => worker !== undefined,
    dispose: () => end(new VoiceCancelledError()),
    /** Ends a worker that is stuck. The next request starts another. */
    giveUp: () => end(new VoiceTimeoutError()),
  }
}
