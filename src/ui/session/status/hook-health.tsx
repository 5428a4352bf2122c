/*
 * Shows in a session that its agent's hooks are silent, and lets an owner repair them on the spot.
 * `SessionHookHealth` draws a button with a popover, which holds the refusal if there is one and
 * the repair card otherwise. The state of the repair call is translated into `repairState`, from
 * which the card takes its text and the loading state of its button.
 */
import { useMutation } from '@tanstack/react-query'
import { RadioTower } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { HideFromStage } from '#ui/components/fit/fit-stage.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useConnectionRole } from '#ui/work/machines/reads.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './status.module.css'

interface HookHealthCardProps {
  adapterName: string
  /**
   * When false, the button is left out and the text for a viewer replaces the one that goes with a
   * repair.
   */
  canRepair: boolean
  /**
   * Null until a repair has been tried.
   */
  repairState: 'pending' | 'repaired' | 'failed' | null
  onRepair: () => void
}

/** Says that an agent's hooks have stopped reporting, and offers to repair them. */
export function HookHealthCard({ adapterName: agent, canRepair, repairState, onRepair }: HookHealthCardProps) {
  const t = useTranslation()
  // A pending repair isn't an outcome yet, so the text stays at 'silent' while the button shows
  // the progress.
  const outcome = repairState === 'repaired' || repairState === 'failed' ? repairState : null
  return (
    <div className={styles.card}>
      <h3>{t('hookHealth.session.title', { agent })}</h3>
      <p role="status">{t(`hookHealth.session.${outcome ?? (canRepair ? 'silent' : 'silentViewer')}`, { agent })}</p>
      {canRepair && (
        <Button size="sm" variant="secondary" loading={repairState === 'pending'} onClick={onRepair}>
          {t('hookHealth.toast.action')}
        </Button>
      )}
    </div>
  )
}

/** Shown for an agent whose hooks aren't allowed or couldn't be installed, so that a repair would change nothing. */
function HookRefusalCard({ adapterName: agent, refusal }: { adapterName: string; refusal: string }) {
  const t = useTranslation()
  return (
    <div className={styles.card}>
      <h3>{t('hookHealth.session.title', { agent })}</h3>
      <p>{refusal}</p>
    </div>
  )
}

/** Shows the state of the hooks for a session whose agent runs in a terminal. */
export function SessionHookHealth({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const { activityUnconfirmed, adapterId, adapterName, hookRefusal } = session
  const client = useBackendClient()
  const role = useConnectionRole()
  const repair = useMutation({
    mutationFn: async () => {
      const { hooksInstalled } = await client.app.repairHooks(adapterId)
      // The call can succeed without the hooks being in place. Throwing turns that into the
      // 'error' status, so the card says 'failed' and not 'repaired'. The card shows its own
      // translated text, not this message.
      if (!hooksInstalled) throw new Error('The hooks are not in place after the repair')
    },
  })
  // Covers the four statuses of a mutation. `as const` keeps the values as literals, which
  // `repairState` requires.
  const states = { idle: null, pending: 'pending', success: 'repaired', error: 'failed' } as const
  // Once a repair was started, the button stays even if the session's report clears, so that the
  // person can still read the outcome. A session without report, refusal or repair shows nothing.
  if (!activityUnconfirmed && !hookRefusal && repair.isIdle) return null
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={t('hookHealth.session.title', { agent: adapterName })}>
          <RadioTower aria-hidden className={styles.silent} />
          <HideFromStage at={1}>{t('hookHealth.session.label')}</HideFromStage>
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" aria-label={t('hookHealth.session.title', { agent: adapterName })}>
        {hookRefusal ? (
          <HookRefusalCard adapterName={adapterName} refusal={hookRefusal} />
        ) : (
          <HookHealthCard
            adapterName={adapterName}
            canRepair={role === 'owner'}
            repairState={states[repair.status]}
            onRepair={() => repair.mutate()}
          />
        )}
      </PopoverContent>
    </Popover>
  )
}
