import { useRouter } from '@tanstack/react-router'
import { memo, useEffect, useRef } from 'react'
import { offerFormInPage } from '#ui/foundation/launcher/launcher-state.ts'
import { decideForRouter, useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { ComposerGuidance } from '#ui/onboarding/empty-state/composer-guidance.tsx'
import { holdEarlyWords } from '#ui/session/composer/early-words.ts'
import { launcherComposition } from '#ui/tasks/composer/new-task/composition.ts'
import { NewTaskComposer } from '#ui/tasks/composer/new-task/new-task-composer.tsx'
import { useStartLaunch } from '#ui/tasks/launch/use-start-launch.ts'

interface HomeComposerProps {
  isGuided: boolean
  /** What it stands in, together with the list. */
  page: HTMLElement | null
}

/** The form for a new task. What the list below it shows doesn't concern it. */
export const HomeComposer = memo(function HomeComposer({ isGuided, page }: HomeComposerProps) {
  const router = useRouter()
  const revealTask = useRevealTask()
  const startLaunch = useStartLaunch()
  return (
    <div ref={useFormInPage()}>
      <ComposerGuidance isShown={isGuided}>
        <NewTaskComposer
          composition={launcherComposition()}
          startedFrom={{ surface: 'dashboard' }}
          showTask={revealTask}
          onLaunch={(launch) => {
            const { taskId } = launch.request
            const leavesList = decideForRouter(router, { taskId }).kind === 'task-page'
            // Beside the list, the composer stays. And whoever writes elsewhere by now goes on there.
            if (leavesList && page?.contains(document.activeElement)) holdEarlyWords(taskId)
            startLaunch(launch)
          }}
          onLaunched={({ request: { taskId } }) => revealTask({ taskId })}
        />
      </ComposerGuidance>
    </div>
  )
})

/** Leads whoever wants a new task to the form in the page, as long as nothing lies over it. */
function useFormInPage() {
  const form = useRef<HTMLDivElement>(null)
  useEffect(
    () =>
      offerFormInPage(() => {
        const field = form.current?.querySelector<HTMLElement>('textarea, [contenteditable=true]')
        if (!field?.checkVisibility() || field.closest('[inert], [aria-hidden=true]')) return false
        field.focus()
        return document.activeElement === field
      }),
    [],
  )
  return form
}
