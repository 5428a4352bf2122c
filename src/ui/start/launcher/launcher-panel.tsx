/*
 * Shows the launcher as a dialog that can be typed into at once. The form's code loads lazily, and
 * until it is there a plain text area writes to the same draft, so the form finds the text when it
 * takes over. The panel also joins the form to the rest of the app: it supplies the function that
 * starts the launch, and closes and moves to the task afterwards.
 */
import { useEffect } from 'react'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Dialog, DialogContent, DialogTitle } from '#ui/components/primitives/dialog/dialog.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { closeLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ResidencyFallback, trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import type { PromptDraft } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import { useStartLaunch } from '#ui/tasks/launch/use-start-launch.ts'
import { useLauncherDraft } from './launcher-draft.ts'
import styles from './launcher.module.css'

/**
 * Kept out of the panel's own imports; importing the form directly here would load it with the
 * panel and leave the light editor without a use.
 */
const LauncherForm = trackLazyResidency(() => import('./launcher-form.tsx'), 'LauncherForm')

export function LauncherPanel({ seed }: { seed: LauncherSeed | undefined }) {
  const t = useTranslation()
  const revealTask = useRevealTask()
  const startLaunch = useStartLaunch()
  const draft = useLauncherDraft(seed)
  const taskPage = usePages().find('task-detail')
  // Fetches the page that a launch leads to while the person is still writing. If no such page is
  // registered, the promise resolves with undefined.
  useEffect(() => logFailure('preloading the task page', Promise.resolve(taskPage?.preload())), [taskPage])
  return (
    <Dialog open onOpenChange={closeLauncher}>
      <DialogContent
        data-slot="launcher"
        aria-describedby={undefined}
        className={styles.panel}
        onOpenAutoFocus={(event) => {
          // Such a seed asks for a start that the person must confirm. Focus goes to the dialog
          // itself, so a key pressed just then reaches no button or prompt.
          if (!seed?.autoStart) return
          event.preventDefault()
          ;(event.currentTarget as HTMLElement).focus()
        }}
        onEscapeKeyDown={(event) => {
          // A list of suggestions closes first.
          if (document.activeElement?.ariaExpanded === 'true') event.preventDefault()
        }}
      >
        <DialogTitle>{t('sessions.action.newTask')}</DialogTitle>
        <ResidencyFallback fallback={<LightPromptEditor draft={draft} />}>
          <LauncherForm
            draft={draft}
            seed={seed}
            onLaunch={startLaunch}
            onLaunched={({ request: { taskId } }) => {
              // The launcher goes first, so that the task isn't revealed behind an open dialog.
              closeLauncher()
              revealTask({ taskId })
            }}
          />
        </ResidencyFallback>
      </DialogContent>
    </Dialog>
  )
}

/** Takes what is typed while the composer's code is on its way. */
function LightPromptEditor({ draft }: { draft: PromptDraft }) {
  // Reads and writes only the draft's text; attachments a seed or an earlier visit left there are
  // not shown here.
  const t = useTranslation()
  return (
    <TextArea
      size="md"
      aria-label={t('start.prompt')}
      placeholder={t('start.promptPlaceholder')}
      value={useDraft(draft, ({ text }) => text)}
      onChange={(event) => draft.setText(event.currentTarget.value)}
    />
  )
}
