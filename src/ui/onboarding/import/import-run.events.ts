/*
 * Puts the progress events of an import run into the query cache and, once the run has ended,
 * invalidates the queries for what can be imported, whatever their source.
 */
import { newerImportRun, type ImportRun } from '#common/onboarding/import.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { EventSlot } from '#ui/foundation/events/event-bridge.ts'

export default (({ queryClient }) => ({
  'import-run-progress'(run) {
    const queryKey = queryKeys.importRun()
    queryClient.setQueryData<ImportRun | null>(queryKey, (known) => newerImportRun(known, run))
    // A read still under way could otherwise bring back an older state.
    void cancelRead(queryClient, queryKey)
    if (run.state === 'running') return
    // What can be imported is less now.
    for (const ofSource of [queryKeys.importableCount(''), queryKeys.importWorkspaces('')])
      void queryClient.invalidateQueries({ queryKey: ofSource.slice(0, 1) })
  },
})) satisfies EventSlot
