import { toast } from '#ui/components/toasts/toast.tsx'
import { useIsSeen } from '#ui/foundation/kept-view.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

/** The messages of failed writes that name a resource. */
export type NamedFailureKey =
  | 'taskDetail.resources.row.addFailed'
  | 'taskDetail.resources.row.describeFailed'
  | 'taskDetail.resources.row.renameFailed'

export interface ResourceWriteAnnouncer {
  /** Whether the list is still on screen. */
  isUp: () => boolean
  landed: (kind: 'added' | 'restored', title: string) => void
  /** `lostText`: what the person wrote, where no field has it any more. */
  failed: (key: NamedFailureKey, title: string, reason: string, lostText?: string) => void
}

/** Tells what became of a write: in the list while it is there, and elsewhere afterwards. */
export function useResourceWriteAnnouncer(announce: (text: string) => void): ResourceWriteAnnouncer {
  const isSeen = useIsSeen()
  return {
    isUp: isSeen,
    landed: (kind, title) => announce(translate(`taskDetail.resources.announce.${kind}`, { title })),
    failed(key, title, reason, lostText) {
      const text = translate(key, { title, reason })
      if (isSeen()) announce(text)
      toast.error({ title: text, ...(lostText && { message: lostText, copyPayload: lostText, holdsWork: true }) })
    },
  }
}
