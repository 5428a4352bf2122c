/**
 * Lets a caller cancel a search by its read id, whichever of the two arrives first. A running
 * search is aborted; an id that isn't running is remembered, and the next run with it answers
 * `cancelled` without reading. Past 200 remembered ids, the oldest is dropped.
 */
const mostEarlyCancellations = 200

/** Searches that their caller can cancel by a read id. The cancellation may arrive before its search does. */
export function createCancellationRegistry() {
  const running = new Map<string, AbortController>()
  const cancelledEarly = new Set<string>()
  const reason = new Error('Cancelled by the caller')

  return {
    async run<Answer>(
      readId: string | undefined,
      read: (signal?: AbortSignal) => Promise<Answer>,
      cancelled: Answer,
    ): Promise<Answer> {
      if (!readId) return read()
      if (cancelledEarly.delete(readId)) return cancelled
      running.get(readId)?.abort(reason)
      const controller = new AbortController()
      const { signal } = controller
      running.set(readId, controller)
      try {
        const answer = await read(signal)
        // A read may finish despite the abort, but its answer is still discarded.
        return signal.aborted ? cancelled : answer
      } catch (err) {
        if (signal.aborted) return cancelled
        throw err
      } finally {
        // A newer run with the same id may have replaced this controller, and must stay
        // cancellable.
        if (running.get(readId) === controller) running.delete(readId)
      }
    },
    cancel: (readId: string | undefined): void => {
      if (!readId) return
      if (running.has(readId)) return running.get(readId)?.abort(reason)
      if (cancelledEarly.size >= mostEarlyCancellations) cancelledEarly.delete(cancelledEarly.values().next().value!)
      cancelledEarly.add(readId)
    },
    dispose(): void {
      for (const controller of running.values()) controller.abort(new Error('The provider service is shutting down'))
      running.clear()
      cancelledEarly.clear()
    },
  }
}
