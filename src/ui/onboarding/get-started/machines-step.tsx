/*
 * Lists the computer the window works on and the others it can switch to. Staying calls `onNext`
 * and keeps to the usual order of steps. Another row, or the way back to the local computer, goes
 * through `leave`, which stores the next step and then switches. The connection state is read just
 * to report a failure, above the list and in the stage's line; the rows stay usable, so the person
 * can choose again or stay.
 */
import { Check } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConnectionTypeIcon } from '#ui/remote/chip/host-chip.tsx'
import { useWindowConnectState } from '#ui/remote/data/connect-state.ts'
import { useWindowConnection } from '#ui/remote/data/window-values.ts'
import { hostName } from '#ui/remote/settings/hosts/describe-host.ts'
import type { SwitchRow } from '#ui/remote/switch/switch-rows.ts'
import { useRemoteSwitch } from '#ui/remote/switch/use-remote-switch.ts'
import { useGuidedOnboarding } from '../guide/guided-onboarding.ts'
import { useMascotHint } from '../narration/mascot-hints.tsx'
import { resolveOnboardingLine } from '../narration/onboarding-lines.ts'
import type { StepProps } from './get-started-page.tsx'
import { Stage } from './stage.tsx'
import styles from './get-started.module.css'

/** Asks which computer the window works on. All that comes after it is done there. */
export function MachinesStep({ onNext, onBack }: StepProps) {
  const t = useTranslation()
  const guide = useGuidedOnboarding()
  // `switchToLocal` can be undefined. Its presence decides on the link below the list, and also on
  // the name and icon of the current computer when `host` is missing.
  const { rows, switchTo, switchToLocal } = useRemoteSwitch()
  const host = useWindowConnection()
  const connecting = useWindowConnectState()
  // Narrows the state to its error case, the one whose `headline` and `detail` are shown. It is
  // undefined in all others, which hides the alert.
  const failure = connecting.state === 'error' ? connecting : undefined
  // Three cases: a known host gives its own name; no host but a way back to local means a remote
  // computer without details, so it gets a general name and the `ssh` icon; neither means this
  // computer.
  const here = host ? hostName(host) : t(switchToLocal ? 'remote.chip.remoteName' : 'remote.chip.thisComputer')
  /** The page of the other computer begins with what comes next. */
  const leave = (go: () => void) => () => {
    // Must come before `go`, which can take the window to another page. The page itself doesn't
    // store the machines step, so it doesn't put that in place of this value. Without a guide
    // nothing is stored, and the switch still happens.
    guide?.save({ step: 'agents' })
    go()
  }
  return (
    <Stage
      title={t('onboarding.guided.step.machines')}
      line={resolveOnboardingLine({ step: 'machines', failed: failure !== undefined })}
      next={{ label: t('onboarding.guided.machines.stay'), onSelect: onNext }}
      onBack={onBack}
      below={switchToLocal && <MachineEscapeLink onSelect={leave(switchToLocal)} />}
    >
      {failure && (
        <p role="alert" className={styles.problem}>
          {[failure.headline, failure.detail].filter(Boolean).join('. ')}
        </p>
      )}
      <ul aria-label={t('onboarding.guided.machines.label')} className={styles.rows}>
        <li className={styles.row}>
          <ConnectionTypeIcon type={host?.type ?? (switchToLocal ? 'ssh' : 'local')} />
          <span className={styles.name}>{here}</span>
          <small className={styles.ready}>
            {t('onboarding.guided.machines.here')}
            <Check aria-hidden />
          </small>
        </li>
        {rows.map((row) => (
          <OtherMachine key={row.config.id} row={row} onSelect={leave(() => switchTo(row))} />
        ))}
      </ul>
    </Stage>
  )
}

/**
 * `onSelect` comes wrapped in `leave`, so a click stores the step before it switches. The button's
 * words are the same in each row, which is why its `aria-label` adds the name.
 */
function OtherMachine({ row: { config }, onSelect }: { row: SwitchRow; onSelect: () => void }) {
  const t = useTranslation()
  const name = hostName(config)
  return (
    <li className={styles.row} {...useMascotHint('listening')}>
      <ConnectionTypeIcon type={config.type} />
      <span className={styles.name}>{name}</span>
      <Button size="sm" aria-label={t('onboarding.guided.machines.workOn', { name })} onClick={onSelect}>
        {t('onboarding.guided.machines.workThere')}
      </Button>
    </li>
  )
}

/**
 * Rendered only while `switchToLocal` exists, and wrapped in `leave` like the rows, so this way
 * out stores the agents step too.
 */
function MachineEscapeLink({ onSelect }: { onSelect: () => void }) {
  const t = useTranslation()
  return (
    <div className={styles.ways}>
      <Button variant="ghost" size="sm" onClick={onSelect}>
        {t('remote.overlay.switchToLocal')}
      </Button>
    </div>
  )
}
