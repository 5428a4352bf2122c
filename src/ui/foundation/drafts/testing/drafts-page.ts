/*
 * Starts the event bridge with the draft handlers as its single slot and puts a `drafts` object on
 * the global scope, where a test can call it from outside the module. The methods work on the same
 * `taskDrafts`, `sessionDrafts` and launcher that the modules share. `begin` stores a draft of
 * each kind, `goOn` changes them, and `readAll` reports what the page then holds.
 */
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import { startEventBridge } from '#ui/foundation/events/event-bridge.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { keepInLauncher, launcherComposition } from '#ui/tasks/composer/new-task/composition.ts'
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
      // This waits for the local drafts, not for the back end, which gets the text after a pause.
      await taskDrafts.local.save()
    },
    read: (ref: DraftRef) => ({
      text: taskDrafts.local.read(keyOf(ref))?.text,
      rev: taskDrafts.entry(ref)?.rev,
      tabs: taskDrafts.local.indexIds(ref.taskId),
    }),
    save: () => taskDrafts.local.save(),
    /** One draft of each kind, begun and stored. */
    async begin({ text, ...ref }: DraftRef & { text: string }) {
      const file = { id: 'f', name: 'f.txt', mimeType: 'text/plain', blob: new Blob(['bytes']) }
      taskDrafts.update(ref, () => ({ text, attachments: [file] }))
      sessionDrafts.draftOf('session').setText(text)
      await keepInLauncher({ prompt: text, folders: [{ resourceId: 'r', path: '/r', name: 'r' }] })
      await Promise.all([taskDrafts.local.save(), sessionDrafts.draftOf('session').save()])
    },
    /** Goes on with the first two, and launches the third. */
    goOn({ text, ...ref }: DraftRef & { text: string }) {
      // Each letter is a change of its own: 'abc' gives 'a', 'ab' and 'abc'. Nothing is awaited
      // between them, and no save is asked for afterwards.
      for (let length = 1; length <= text.length; length++) {
        taskDrafts.update(ref, (draft) => ({ ...draft, text: text.slice(0, length) }))
        sessionDrafts.draftOf('session').setText(text.slice(0, length))
      }
      launcherComposition().clear()
    },
    async readAll(ref: DraftRef) {
      // Just the first attachment is looked at; without one, or without a blob on it, `file` comes
      // out undefined.
      const [file] = taskDrafts.local.read(keyOf(ref))?.attachments ?? []
      const { prompt, folders } = launcherComposition().toSeed()
      return {
        task: taskDrafts.local.read(keyOf(ref))?.text,
        file: await (file as ComposerAttachment | undefined)?.blob?.text(),
        session: sessionDrafts.draftOf('session').read().text,
        launcher: { prompt, folders },
      }
    },
  },
})
