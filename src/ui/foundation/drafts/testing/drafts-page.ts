import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import { keyOf, type DraftRef } from '../local-drafts.ts'
import slot from '../task-drafts.events.ts'
import { taskDrafts } from '../task-drafts.ts'

/** A page with nothing but its drafts, which a test drives through `drafts`. */
const client = createHttpTransport({ token: location.hash.slice(1) })
startEventBridge({ client, queryClient: createPageQueryClient(), slots: [slot] })

Object.assign(globalThis, {
  drafts: {
    follow: (ref: DraftRef) => taskDrafts.ensure(ref),
    remove: (ref: DraftRef) => taskDrafts.remove(ref),
    async type({ text, ...ref }: DraftRef & { text: string }) {
      taskDrafts.update(ref, (draft) => ({ ...draft, text }))
      await taskDrafts.local.save()
    },
    read: (ref: DraftRef) => ({
      text: taskDrafts.local.read(keyOf(ref))?.text,
      rev: taskDrafts.entry(ref)?.rev,
      tabs: taskDrafts.local.indexIds(ref.taskId),
    }),
  },
})
