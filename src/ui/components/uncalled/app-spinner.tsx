import { useId, useMemo } from 'react'
import './app-spinner.css'

/** A planet with its ring, and a moon on its way around. */
const productMark = `
<svg viewBox="0 0 64 64" fill="none">
  <defs>
    <linearGradient id="boot-mark-planet" x1="18" y1="16" x2="46" y2="48" gradientUnits="userSpaceOnUse">
      <stop stop-color="currentColor" /><stop offset="1" stop-color="currentColor" stop-opacity="0.55" />
    </linearGradient>
    <clipPath id="boot-mark-front"><path d="M0 32H64V64H0Z" /></clipPath>
    <clipPath id="boot-mark-back"><path d="M0 0H64V32H0Z" /></clipPath>
  </defs>
  <g transform="rotate(-20 32 32)">
    <ellipse cx="32" cy="32" rx="28" ry="8" stroke="currentColor" stroke-opacity="0.5" stroke-width="2.5" clip-path="url(#boot-mark-back)" />
    <circle cx="32" cy="32" r="15" fill="url(#boot-mark-planet)" />
    <ellipse cx="32" cy="32" rx="28" ry="8" stroke="currentColor" stroke-width="2.5" clip-path="url(#boot-mark-front)" />
    <circle class="orvane-spinner-moon" r="3.5" fill="currentColor" />
  </g>
</svg>`

export interface AppSpinnerProps {
  /** What it stands on. */
  surface?: 'canvas' | 'brand'
  /** 32, 20 and 64 pixels. */
  size?: 'default' | 'small' | 'large'
}

/** The product's mark, for what takes the whole page or pane. It says nothing by itself. */
export function AppSpinner({ surface = 'canvas', size = 'default' }: AppSpinnerProps) {
  const id = useId()
  // Several spinners on a page would else share the gradients of the first, and lose them with it.
  const markup = useMemo(() => ({ __html: productMark.replace(/(id="|url\(#)(?=boot-mark-)/g, `$1${id}`) }), [id])
  return (
    <span
      aria-hidden
      className="orvane-spinner"
      data-surface={surface}
      data-size={size}
      dangerouslySetInnerHTML={markup}
    />
  )
}
