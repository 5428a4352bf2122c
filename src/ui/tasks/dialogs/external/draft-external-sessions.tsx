/*
 * Puts the panel of external conversations in the place of a new session's prompt and ties it to a
 * task. Picking a row and choosing the menu's entry both go through the same function, which calls
 * onPicked only once the conversation has been continued. While one is on its way, the pending
 * state of the hook reaches the rows as well as the menu.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useContinueExternalInTask, type ContinueInTaskOptions } from './continue-in-task.ts'
import type { ListedExternal } from './external-conversations.ts'
import { ExternalSessionsPanel } from './external-panel.tsx'
import { conversationIdOf } from './external-target.ts'
import { useExternalMenu } from './use-external-menu.ts'

export interface ExternalSource extends ContinueInTaskOptions {
  /** Shows a conversation before somebody goes on with it. */
  onOpenPreview: (conversation: ListedExternal) => void
}

interface DraftExternalSessionsViewProps {
  source: ExternalSource
  active: boolean
  /** How many conversations run now. */
  live: number
  onBack: () => void
  onPicked: () => void
}

/** In place of a new session's prompt: the conversations of the task's folders that can go on here. */
export function DraftExternalSessionsView({ source, active, live, onBack, onPicked }: DraftExternalSessionsViewProps) {
  const t = useTranslation()
  const { continueInTask, isPending } = useContinueExternalInTask(source)
  const menuOf = useExternalMenu()
  // On false the view stays as it is, so that another conversation can be picked.
  async function pick({ target }: ListedExternal) {
    if (await continueInTask(target)) onPicked()
  }
  return (
    <ExternalSessionsPanel
      active={active}
      live={live}
      backLabel={t('continueExternal.backToSession')}
      folders={source.folders}
      isPending={isPending}
      menuOf={(conversation) =>
        menuOf(conversation.target, {
          movePending: isPending,
          // The preview entry after this one is dropped for a conversation without an id, because
          // previews are kept under a key that needs one.
          onContinueInTask: () => void pick(conversation),
          onOpenPreview:
            conversationIdOf(conversation.target) === undefined ? undefined : () => source.onOpenPreview(conversation),
        })
      }
      onBack={onBack}
      onPick={(conversation) => void pick(conversation)}
    />
  )
}
