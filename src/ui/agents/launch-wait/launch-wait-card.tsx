/*
 * Shows all the obstacles to an agent's launch in one card and sends the person's answer to the
 * backend. Trying again and going on without the environment are answers to the same call, while
 * stopping is left to the caller. The card doesn't hide itself after an answer: it shows whatever
 * obstacles it is given.
 */
import { useMutation } from '@tanstack/react-query'
import { Hourglass } from 'lucide-react'
import type { LaunchObstacle, LaunchWaitAnswer } from '#common/agents/launch-wait.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { NoticeCard } from '#ui/components/surfaces/notice-card.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface LaunchWaitCardProps {
  title: string
  /**
   * `fact` serves as the React key of an obstacle's line, so no two entries may share one.
   */
  obstacles: readonly LaunchObstacle[]
  onStop: () => void
  stopping: boolean
}

/** Everything that an agent waits for before it can start, as one question. It starts by itself once all of it is there. */
export function LaunchWaitCard({ title, obstacles, onStop, stopping }: LaunchWaitCardProps) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  // Shared by both answers, so that while one is on its way neither button can send another. A
  // failure ends in a toast and leaves the card ready for a new answer.
  const answer = useMutation({
    mutationFn: (given: LaunchWaitAnswer) => agent.answerLaunchWait(given),
    onError: (cause) => toast.error({ title: t('agent.launchWait.failed'), cause }),
  })
  // Independent of `isUnderWay`: a single 'environment' obstacle that is under way hides the
  // button for trying again, but still offers to go on without it.
  const lacksEnvironment = obstacles.some(({ fact }) => fact === 'environment')
  return (
    <div role="status">
      <NoticeCard
        tone="warning"
        icon={Hourglass}
        title={title}
        actions={
          <>
            {obstacles.some(({ isUnderWay }) => !isUnderWay) && (
              <Button size="sm" loading={answer.isPending} onClick={() => answer.mutate('again')}>
                {t('agent.error.tryAgain')}
              </Button>
            )}
            {lacksEnvironment && (
              <Button size="sm" disabled={answer.isPending} onClick={() => answer.mutate('without-environment')}>
                {t('agent.launchWait.withoutEnvironment')}
              </Button>
            )}
            <Button size="sm" loading={stopping} onClick={onStop}>
              {t('agent.launchWait.stop')}
            </Button>
          </>
        }
      >
        {obstacles.map(({ fact, reason }) => (
          <p key={fact}>{reason}</p>
        ))}
        {lacksEnvironment && <p>{t('agent.launchWait.environmentHint')}</p>}
      </NoticeCard>
    </div>
  )
}
