import { useEffect, useEffectEvent, useRef, type ReactNode } from 'react'
import { reportPushFailure } from '#ui/changes/sync/push/report-push-failure.ts'
import { useWorktreePush, type PublishChoice } from '#ui/changes/sync/push/use-worktree-push.tsx'

/** The dialog that publishes a branch under a name that is chosen already. @uncalled */
export const usePublishBranchDialog = (path: string, publish: PublishChoice): ReactNode =>
  useWorktreePush(path, { publish, onError: reportPushFailure(path) }).dialog

/** Pushes once, as soon as it is shown. */
export function AutoPushOnMount({ path }: { path: string }) {
  const { pushClick, dialog } = useWorktreePush(path, { onError: reportPushFailure(path) })
  const hasBegun = useRef(false)
  const begin = useEffectEvent(pushClick)
  useEffect(() => {
    if (hasBegun.current) return
    hasBegun.current = true
    void begin()
  }, [])
  return dialog
}
