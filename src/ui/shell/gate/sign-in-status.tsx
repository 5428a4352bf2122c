/*
 * Draws a row of sign-in feedback, with an address below the detail where one is given. The
 * hand-off panel fills such a row with translated texts and passes a ref down to its outer
 * element, which an effect focuses once mounted.
 */
import { useEffect, useRef, type ReactNode, type Ref } from 'react'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './gate.module.css'

interface SignInStatusRowProps {
  icon: ReactNode
  title: string
  detail: string
  /** An address that the person may need. */
  link?: string
  linkLabel?: string
  alert?: boolean
  ref?: Ref<HTMLDivElement>
}

/**
 * Only the status form has a tabIndex, so focusing an alert through `ref` would do nothing. With
 * -1, a script can focus the row, but Tab skips it.
 */
export const SignInStatusRow = ({ icon, title, detail, link, linkLabel, alert = false, ref }: SignInStatusRowProps) => (
  <div ref={ref} role={alert ? 'alert' : 'status'} tabIndex={alert ? undefined : -1} className={styles.status}>
    <span className={styles.statusIcon}>{icon}</span>
    <div>
      <strong>{title}</strong>
      <p>{detail}</p>
      {link && <code aria-label={linkLabel}>{link}</code>}
    </div>
  </div>
)

/** Shown while the sign-in goes on in the browser. It takes the focus, so that it is read out at once. */
export function SignInHandOffPanel({ className }: { className?: string }) {
  const t = useTranslation()
  const row = useRef<HTMLDivElement>(null)
  // Runs on mounting only, so later renders don't pull the focus back.
  useEffect(() => row.current?.focus(), [])
  return (
    <div data-slot="sign-in-hand-off" className={mergeClassNames(styles.panel, className)}>
      <SignInStatusRow
        ref={row}
        icon={<StatusDot aria-hidden size="sm" pulse className={styles.brandDot} />}
        title={t('onboarding.welcome.handOff.title')}
        detail={t('onboarding.welcome.handOff.detail')}
      />
    </div>
  )
}
