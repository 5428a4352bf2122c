/*
 * Sends a usage event when the dialog is ready and its sources are known; later changes of the
 * sources send no other.
 */
import { useEffect, useEffectEvent } from 'react'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { trackQuietly } from '#ui/foundation/helpers/track-quietly.ts'

/** Reports that the import dialog was opened, once it knows what it shows. */
export function useImportDialogOpenedReport(
  openedFrom: string,
  sourceIds: readonly string[] | undefined,
  ready: boolean,
): void {
  const { app } = useBackendClient()
  // An effect event sees the props of the latest render without being a dependency, so the effect
  // can depend on `isKnown` alone. `toSorted` copies and leaves the caller's list as it is.
  const report = useEffectEvent(() =>
    trackQuietly(app, 'importDialogOpened', {
      openedFrom,
      appCount: sourceIds?.length ?? 0,
      sourceIds: sourceIds?.toSorted() ?? [],
    }),
  )
  // An empty list counts as known and is reported with an `appCount` of 0.
  const isKnown = ready && sourceIds !== undefined
  useEffect(() => {
    if (isKnown) report()
  }, [isKnown])
}
