/*
 * Gives a component the settings of one draft and renders it again when they change, but not for
 * each typed letter.
 */
import { replaceEqualDeep } from '@tanstack/react-query'
import { useMemo, useSyncExternalStore } from 'react'
import { emptyDraft, type ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { keyOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'

export type DraftSettings = Omit<ComposerDraft, 'text' | 'attachments'>

/** All of a draft but its words, with which most changes are made. */
export function useDraftSettings(ref: DraftRef): DraftSettings {
  const key = keyOf(ref)
  const read = useMemo(() => {
    let last: DraftSettings = {}
    return () => {
      const { text: _text, attachments: _attachments, ...settings } = taskDrafts.local.read(key) ?? emptyDraft
      // Taking the words out makes a new object on each read. Equal settings must return the
      // previous one, as React compares snapshots by identity.
      last = replaceEqualDeep(last, settings)
      return last
    }
  }, [key])
  return useSyncExternalStore(taskDrafts.local.subscribe, read)
}
