/*
 * Shows an email address, which a tooltip repeats in full, and beside it a badge with the
 * qualifier. A qualifier that is null, missing or empty draws no badge, so the address then stands
 * alone.
 */
import { Badge } from '../primitives/badges/badge.tsx'
import { mergeClassNames } from '../primitives/class-names.ts'
import { TruncationTooltip } from '../primitives/tooltip/truncation-tooltip.tsx'
import styles from './login-identity.module.css'

export interface LoginIdentityProps {
  email: string
  /** What tells two logins with one address apart, such as the organisation. */
  qualifier?: string | null | undefined
  className?: string
}

export const LoginIdentity = ({ email, qualifier, className }: LoginIdentityProps) => (
  <span data-slot="login-identity" className={mergeClassNames(styles.identity, className)}>
    <TruncationTooltip content={email}>
      <span className={styles.email}>{email}</span>
    </TruncationTooltip>
    {qualifier && (
      <Badge variant="outline" size="compact">
        {qualifier}
      </Badge>
    )}
  </span>
)
