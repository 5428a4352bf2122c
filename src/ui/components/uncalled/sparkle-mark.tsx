/*
 * Draws a small decorative icon from one path, with one gradient for its body and another for its
 * edge. It is hidden from assistive technology.
 */
import { useId } from 'react'

const sparkle =
  'M12 1C12.9 7.6 16.4 11.1 23 12C16.4 12.9 12.9 16.4 12 23C11.1 16.4 7.6 12.9 1 12C7.6 11.1 11.1 7.6 12 1Z'

/** A four-pointed sparkle: a light half over a dark one. */
export function SparkleMark({ className }: { className?: string }) {
  // Gradient ids count for the whole document, so each mark prefixes its own. Otherwise several
  // marks would refer to the first one's gradients.
  const id = useId()
  return (
    <svg aria-hidden viewBox="0 0 24 24" className={className}>
      <defs>
        <linearGradient id={`${id}-body`} x1="0" y1="0" x2="1" y2="1">
          <stop stopColor="#DAFDEB" />
          <stop offset="0.129808" stopColor="#3AA28A" />
          <stop offset="1" stopColor="#348684" />
        </linearGradient>
        <linearGradient id={`${id}-edge`} x1="0" y1="0" x2="1" y2="1">
          <stop offset="0.355769" stopColor="#E0FFED" />
          <stop offset="1" stopColor="#247A77" />
        </linearGradient>
      </defs>
      <path d={sparkle} fill={`url(#${id}-body)`} stroke={`url(#${id}-edge)`} strokeWidth="0.75" />
    </svg>
  )
}
