/*
 * Draws a profile's initial in a span hidden from assistive technology, so whoever renders it has
 * to give the name as text or label; a null colour sets no custom properties.
 */
import type { CSSProperties } from 'react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import type { ListedProfile } from './profile-list.ts'
import styles from './profiles.module.css'

interface ProfileAvatarProps {
  profile: Pick<ListedProfile, 'color' | 'initial'>
  /**
   * Also the name of the class taken from the stylesheet.
   */
  size?: 'xs' | 'sm'
}

/** The mark by which people tell the windows of their profiles apart. */
export const ProfileAvatar = ({ profile: { color, initial }, size = 'sm' }: ProfileAvatarProps) => (
  <span
    aria-hidden
    className={mergeClassNames(styles.avatar, styles[size])}
    style={
      color === null
        ? undefined
        : ({ '--swatch': `var(--group-${color})`, '--ink': `var(--group-ink-${color})` } as CSSProperties)
    }
  >
    {initial}
  </span>
)
