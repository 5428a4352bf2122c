/*
 * Starts preparing files as soon as they are added, and lets each wait for the one before it only
 * when it is about to be appended to the draft. The count of files on their way is what
 * `isPreparing` answers from.
 */
import { useMemo, useRef } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { PromptDraft } from '../drafts/session-drafts.ts'
import type { FileAccess } from './file-access.ts'
import { preparePastedFile } from './paste-file.ts'

export interface AttachmentsController {
  add: (files: readonly File[]) => void
  remove: (id: string) => void
  /** Whether an added file can't be sent yet. */
  isPreparing: () => boolean
}

/** Adds files to a draft, in the order in which they were chosen. */
export function useAttachments(draft: PromptDraft, access: FileAccess): AttachmentsController {
  // Kept in a ref, so that the count doesn't start again when another draft or access rebuilds the
  // controller.
  const preparing = useRef(0)
  return useMemo(() => {
    let added: Promise<unknown> = Promise.resolve()
    const attach = async (file: File, before: Promise<unknown>) => {
      try {
        const attachment = await preparePastedFile(file, access)
        await before
        if (attachment) draft.setAttachments([...draft.read().attachments, attachment])
      } finally {
        preparing.current--
      }
    }
    return {
      add(files) {
        for (const file of files) {
          preparing.current++
          const attached = attach(file, added)
          // The next file awaits this promise, which can't reject, so one failure doesn't spread.
          // `attached` keeps its error for the log.
          added = attached.catch(() => {})
          logFailure('attaching a file', attached)
        }
      },
      remove: (id) => draft.setAttachments(draft.read().attachments.filter((attachment) => attachment.id !== id)),
      isPreparing: () => preparing.current > 0,
    }
  }, [draft, access])
}
