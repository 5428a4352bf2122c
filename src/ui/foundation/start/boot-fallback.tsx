import { useTranslation } from '../settings/locale.tsx'
import './boot.css'

/** Fills the window while a page is loading. The entry document holds the same picture; a test compares them. */
export function BootFallback() {
  const t = useTranslation()
  return (
    <div className="boot" role="status" aria-live="polite" data-slot="boot-fallback">
      <BootSky />
      <p className="boot-line">{t('auth.gate.loading')}</p>
    </div>
  )
}

const nearStars =
  'M-690-300h2M-520 210h2M-340-250h2M-180 320h2M70-340h2M260 250h2M420-180h2M610 330h2M720-60h2M-620 20h2'
const farStars =
  'M-740 120h1M-580-180h1M-450-360h1M-400 60h1M-260 180h1M-90-210h1M20 380h1M180-120h1M330 90h1M480-350h1M560 160h1M680-250h1'

export function BootSky() {
  return (
    <svg className="boot-sky" viewBox="-800 -450 1600 900" preserveAspectRatio="xMidYMid slice" aria-hidden="true">
      <path d={farStars} stroke="currentColor" strokeWidth="2" opacity="0.35" />
      <path d={nearStars} stroke="currentColor" strokeWidth="3" opacity="0.6" />
      <ellipse className="boot-orbit" rx="940" ry="330" />
      <ellipse className="boot-orbit" rx="700" ry="220" />
      <circle className="boot-point boot-point-outer" r="4" />
      <circle className="boot-point" r="6" />
      <g transform="rotate(-20)">
        <ellipse className="boot-planet-ring" rx="68" ry="19" />
        <circle className="boot-planet" r="34" />
        <path className="boot-planet-ring" d="M-68 0A68 19 0 0 0 68 0" />
      </g>
    </svg>
  )
}
