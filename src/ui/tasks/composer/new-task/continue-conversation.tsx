import { settings } from '#contract/settings/values.ts'
import type { ShowTaskRequest } from '#ui/foundation/routes/show-task.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useLiveExternalCount } from '#ui/tasks/dialogs/external/external-conversations.ts'
import { ExternalSessionsPanel } from '#ui/tasks/dialogs/external/external-panel.tsx'
import { useCreateTaskFromExternal } from '#ui/tasks/dialogs/external/use-external-menu.ts'
import type { StagedResources } from '#ui/work/composer/staged-resources.ts'

/** Whether Orvane may look for conversations that other programs have stored. */
export const useFindsConversations = () => useAppSetting(settings['agents.external-sessions'].key).value === true

interface ContinueConversationProps {
  staged: StagedResources
  onBack: () => void
  /** Shows the task that was made of a conversation. */
  showTask: (request: ShowTaskRequest) => void
}

/** In place of a new task's prompt: what was begun outside of Orvane in the places that the person has chosen, else in any. */
export function ContinueConversation({ staged, onBack, showTask }: ContinueConversationProps) {
  const t = useTranslation()
  const { data: repos = [] } = useRepositoryList()
  // The composer begins in the repository of the last task, which says nothing about where a conversation was held.
  const isChosen = staged.appliedAutoSeed === null || staged.autoSeedLocked
  const repoPaths = isChosen ? staged.repos.map(({ config }) => config.repoPath) : []
  const chosen = [...repoPaths, ...staged.folders.map(({ path }) => path)]
  const folders = chosen.length > 0 ? chosen : repos.map(({ path }) => path)
  const { createTask, isPending } = useCreateTaskFromExternal(showTask)
  return (
    <ExternalSessionsPanel
      active
      live={useLiveExternalCount(folders)}
      backLabel={t('continueExternal.pill.compose')}
      folders={folders}
      isPending={isPending}
      onBack={onBack}
      onPick={({ target }) => createTask(target)}
    />
  )
}
