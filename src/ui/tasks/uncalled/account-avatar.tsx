/*
 * Draws an account as its picture, as initials or as a plain icon. Someone authenticated gets the
 * picture if its address passes the link check and hasn't failed to load, else initials; anyone
 * else gets the icon, with a ring around it if a class for that is given.
 */
import { UserRound } from 'lucide-react'
import { useState } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { safeLink } from '#ui/foundation/links/external-address.ts'
import { initialOf } from '../guidance/profile-entries.ts'
import styles from './account-avatar.module.css'

interface AccountAvatarProps {
  name: string
  avatarUrl: string | undefined
  authenticated: boolean
  size?: 'sm' | 'md' | 'lg'
  /** Around a person without an account. */
  ringClass?: string
}

const iconSizes = { sm: 12, md: 16, lg: 20 }

/**
 * Takes the first and the last word, so "one two three" gives the initials of "one" and "three". A
 * single word has no second initial to add.
 */
const initialsOf = (name: string): string => {
  const [first = '', ...others] = name.trim().split(/\s+/)
  return initialOf(first) + initialOf(others.at(-1) ?? '')
}

export function AccountAvatar({ name, avatarUrl, authenticated, size = 'md', ringClass }: AccountAvatarProps) {
  // Holds the failed address, not a flag, so that another address is tried afresh.
  const [failedUrl, setFailedUrl] = useState<string>()
  const address = safeLink(avatarUrl)
  if (authenticated && address && address !== failedUrl) {
    return <img src={address} alt="" data-size={size} className={styles.avatar} onError={() => setFailedUrl(address)} />
  }
  if (authenticated) {
    return (
      <span aria-hidden data-size={size} className={mergeClassNames(styles.avatar, styles.initials)}>
        {initialsOf(name)}
      </span>
    )
  }
  const icon = <UserRound aria-hidden size={iconSizes[size]} />
  if (!ringClass) return icon
  return (
    <span data-size={size} className={mergeClassNames(styles.avatar, ringClass)}>
      {icon}
    </span>
  )
}
