import { useEffect } from 'react'
import type { LauncherHandOff } from '#contract/desktop-channels/launcher.ts'
import { pageLayers } from '#ui/components/primitives/layers/layer-stack.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeTexts } from '#ui/foundation/drafts/merge-texts.ts'
import { getLauncherBridge } from '#ui/foundation/launcher/launcher-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { toHandOff } from '#ui/tasks/launch/hand-off.ts'
import { keepHandedLaunch } from '#ui/tasks/launch/kept-launches.ts'
import { launcherComposition } from '../new-task/composition.ts'
import { NewTaskComposer } from '../new-task/new-task-composer.tsx'
import styles from './launcher.module.css'

/** The window's first frame has a field of its own, so that a person can write at once. */
function takeEarlyPrompt(draft: PromptDraft): void {
  const field = document.querySelector<HTMLTextAreaElement>('#early-prompt')
  if (field?.value) draft.setText(mergeTexts(draft.read().text, field.value))
  field?.remove()
}

const handOver = (handOff: LauncherHandOff) =>
  logFailure('handing a task over', Promise.resolve(getLauncherBridge().openTaskAndClose?.(handOff)))

/** The window that the global key opens. It starts a task, and hands it to a main window. */
export default function LauncherApp() {
  const t = useTranslation()
  const composition = launcherComposition()
  // The composer has the focus by now, and its caret stays behind what was typed.
  useEffect(() => takeEarlyPrompt(composition.prompt), [composition])
  const close = () =>
    logFailure(
      'closing the launcher',
      composition.save().then(() => getLauncherBridge().close?.()),
    )
  return (
    <div
      tabIndex={-1}
      className={styles.window}
      onKeyDown={(event) => {
        // Menus and dialogs lie elsewhere in the document, and their keys only pass by.
        const isOwn = event.currentTarget.contains(event.target as Node)
        // A layer on the page, such as the list of conversations, goes first.
        if (event.key === 'Escape' && isOwn && !event.defaultPrevented && pageLayers.size === 0) close()
      }}
    >
      <h1 className={styles.title}>{t('sessions.action.newTask')}</h1>
      <NewTaskComposer
        composition={composition}
        startedFrom={{ surface: 'launcher' }}
        onLaunch={(launch) => keepHandedLaunch(launch.request.taskId, launch.retry.seed)}
        onLaunched={(launch) => handOver(toHandOff(launch))}
        showTask={({ taskId }) => handOver({ taskId })}
      />
    </div>
  )
}
