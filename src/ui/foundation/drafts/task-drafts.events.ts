import { logFailure } from '../diagnostics/page-log.ts'
import type { EventSlot } from '../events/event-bridge.ts'
import type { TaskDraftSync } from './task-draft-sync.ts'

/** Every page does this, since an earlier one may have left a draft that the back end lacks. */
export default (({ client: { app, events } }) => {
  const loading = import('./task-drafts.ts')
  const withDrafts = (act: (drafts: TaskDraftSync) => void) =>
    logFailure(
      'loading the task drafts',
      loading.then(({ taskDrafts }) => act(taskDrafts)),
    )
  const connect = () => withDrafts((drafts) => drafts.connect(app))
  connect()
  events.onReconnect?.(connect)
  events.onDeliveryGap?.(connect)
  return { 'task-draft-changed': ({ taskId }) => withDrafts((drafts) => drafts.noticeChange(taskId)) }
}) satisfies EventSlot
