import { useCallback, useLayoutEffect, useState, useSyncExternalStore } from 'react'
import { useIsSeen } from '#ui/foundation/kept-view.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '../toasts/toast.tsx'
import { createSaveStatusStore, saveFailureReason, type SaveStatus } from './save-status-store.ts'

/** For a failure whose control is gone. */
export function reportSaveFailure(label: string | undefined, reason: string | null): void {
  const title = label ? translate('saveStatus.orphanFailed', { label }) : translate('saveStatus.orphanFailedUnnamed')
  toast.error({ title, message: reason ?? undefined })
}

export interface TrackedSave<Argument> {
  /** Answers whether it was saved, and never rejects. */
  readonly run: (argument: Argument) => Promise<boolean>
  readonly status: SaveStatus
  readonly reset: () => void
}

/** `status` is for a `SaveIndicator`. With a `label`, a save that fails after the component has gone becomes a toast. */
export function useSaveStatus<Argument = void>(
  action: (argument: Argument) => unknown,
  { label }: { label?: string | undefined } = {},
): TrackedSave<Argument> {
  const [{ store, run, update }] = useState(() => createTracker({ action, label }))
  useLayoutEffect(() => update({ action, label }))
  return { run, status: useSyncExternalStore(store.subscribe, store.getSnapshot), reset: store.reset }
}

function createTracker<Argument>(latest: { action: (argument: Argument) => unknown; label: string | undefined }) {
  const store = createSaveStatusStore({
    onLateFailure(reason) {
      if (latest.label) reportSaveFailure(latest.label, reason)
    },
  })
  return {
    store,
    run: (argument: Argument) => store.track(new Promise((resolve) => resolve(latest.action(argument)))),
    update: (next: typeof latest) => void (latest = next),
  }
}

/** For a component that shows its failures itself, as long as it is there. @uncalled */
export function useReportWhenUnmounted(): (save: Promise<unknown>, label?: string) => void {
  const isSeen = useIsSeen()
  return useCallback(
    (save, label) => {
      save.catch((err: unknown) => {
        if (!isSeen()) reportSaveFailure(label, saveFailureReason(err))
      })
    },
    [isSeen],
  )
}
