import { emptyDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import type { DraftContent, PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { createStartIds } from '#ui/session/composer/drafts/start-from-draft.ts'

/** The prompt of a task's draft, as composers write one. Everything else in the draft stays. */
export function taskPromptDraft(ref: DraftRef): PromptDraft {
  const key = keyOf(ref)
  const read = () => (taskDrafts.local.read(key) ?? emptyDraft) as DraftContent
  let isOwn = false

  function change(content: Partial<DraftContent>): void {
    isOwn = true
    // All windows have them before anybody can start the draft, so two that do so at once start one session.
    taskDrafts.update(ref, (draft) => ({ startIds: createStartIds(), ...draft, ...content }))
    isOwn = false
  }
  return {
    read,
    subscribe(listener) {
      let before = read()
      return taskDrafts.local.subscribe(() => {
        const now = read()
        if (now === before) return
        before = now
        listener(isOwn ? 'here' : 'elsewhere')
      })
    },
    storedText: () => read().text,
    lostText: () => '',
    setText(text) {
      if (text !== read().text) change({ text })
    },
    setAttachments: (attachments) => change({ attachments }),
    write: ({ text, attachments }) => change({ text, attachments }),
    clear: () => change({ text: '', attachments: [] }),
    // The task's drafts reach the back end, and come from there, by themselves.
    receiveText() {},
    revision: () => 0,
    beginPendingWrite: () => 0,
    markWritten() {},
    beginSending: () => read().text,
    rebase: () => read().text,
    loaded: taskDrafts.ensure(ref),
    save: () => taskDrafts.local.save(),
  }
}
