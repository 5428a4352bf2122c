import { describeFailure } from './describe-failure.ts'

interface Request {
  type: string
  requestId: string
}

type Outcome = { type: 'cancelled'; requestId: string } | ReturnType<typeof describeFailure>

export interface Work {
  /** Aborts when the request is cancelled; never for requests that can't be. */
  signal: AbortSignal
  /** How long the request waited for its turn. */
  queueMs: number
}

interface QueueOptions<Each extends Request, Reply> {
  post: (reply: Reply | Outcome) => void
  cancellable: readonly Each['type'][]
  createAbortError: () => Error
  run: (request: Each, work: Work) => Promise<Reply>
}

/** Serves one request after the other, in the order in which they came. Only `cancel` doesn't wait for its turn. */
export function serveRequests<Each extends Request, Reply>(options: QueueOptions<Each, Reply>) {
  const { post, cancellable, createAbortError, run } = options
  const controllers = new Map<string, AbortController>()
  let tail = Promise.resolve()

  async function serve(request: Each, controller: AbortController, arrived: number): Promise<void> {
    const { requestId } = request
    const { signal } = controller
    try {
      signal.throwIfAborted()
      const reply = await run(request, { signal, queueMs: performance.now() - arrived })
      signal.throwIfAborted()
      post(reply)
    } catch (err) {
      post(signal.aborted ? { type: 'cancelled', requestId } : describeFailure(requestId, err))
    } finally {
      controllers.delete(requestId)
    }
  }

  self.addEventListener('message', ({ data }: MessageEvent<Each | { type: 'cancel'; targetRequestId: string }>) => {
    if ('targetRequestId' in data) {
      controllers.get(data.targetRequestId)?.abort(createAbortError())
      return
    }
    const controller = new AbortController()
    if (cancellable.includes(data.type)) controllers.set(data.requestId, controller)
    const arrived = performance.now()
    tail = tail.then(() => serve(data, controller, arrived))
  })
}
