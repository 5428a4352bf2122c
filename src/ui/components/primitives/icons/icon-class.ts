import type { ComponentType } from 'react'
import { mergeClassNames, type ClassValue } from '../class-names.ts'
import styles from './icons.module.css'

/** 12 and 16 pixels; without one 14, or what the control around the icon asks for. */
export type IconSize = 'sm' | 'md'

/** For this folder's glyphs and for those of lucide-react: `<Copy className={iconClass('sm')} />`. */
export const iconClass = (size?: IconSize, className?: ClassValue) =>
  mergeClassNames(styles.icon, size && styles[size], className)

/** Any glyph of ours or of lucide-react, for components that draw it themselves. */
export type IconComponent = ComponentType<{ className?: string }>
