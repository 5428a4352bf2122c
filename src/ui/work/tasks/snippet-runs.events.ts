import type { SnippetRun } from '#common/session/snippet-run.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

export default (({ queryClient }) => ({
  'snippet-run-changed'(run) {
    const queryKey = queryKeys.sessionSnippetRuns(run.sessionId)
    // A read that is under way may still have seen it running, and nothing more is told of it.
    if (run.end && queryClient.isFetching({ queryKey }) > 0) void queryClient.invalidateQueries({ queryKey })
    queryClient.setQueryData<SnippetRun[]>(queryKey, (runs) => {
      const place = runs?.findIndex(({ id }) => id === run.id) ?? -1
      return place < 0 ? runs && [...runs, run] : runs?.with(place, run)
    })
  },
})) satisfies EventSlot
