import './sky.css'

/** `high` lies above what a screen says; `flow` runs behind it. */
export type SkyOrbitMode = 'flow' | 'high' | 'none'

export interface SkyFieldProps {
  orbit?: SkyOrbitMode
  /** The second ring, in the lower corner. */
  outerOrbit?: boolean
}

const Ring = ({ className }: { className: string }) => (
  <ellipse cx="700" cy="220" rx="699" ry="219" className={className} />
)

/** Dots, because gradients that repeat over a whole window take a machine without a graphics card seconds to paint. */
const Stars = ({ className, dots }: { className: string; dots: string }) => (
  <svg viewBox="0 0 1600 1000" preserveAspectRatio="xMidYMid slice" className={className}>
    <path d={dots} />
  </svg>
)

const stars =
  'M22 38h0M63 590h0M66 884h0M133 368h0M230 759h0M238 585h0M316 28h0M387 328h0M398 752h0M414 926h0M415 158h0M429 487h0M495 614h0M555 918h0M563 261h0M630 377h0M660 585h0M697 767h0M702 19h0M745 989h0M870 306h0M897 580h0M919 920h0M998 167h0M1024 786h0M1049 368h0M1088 971h0M1120 597h0M1145 11h0M1154 152h0M1208 346h0M1291 883h0M1295 592h0M1451 699h0M1472 252h0M1519 509h0M1526 23h0M1551 973h0'
const otherStars =
  'M21 304h0M35 823h0M202 42h0M231 976h0M247 647h0M364 181h0M472 387h0M507 937h0M626 648h0M736 848h0M740 342h0M757 11h0M908 534h0M1027 933h0M1149 373h0M1163 735h0M1167 102h0M1400 976h0M1410 278h0M1452 590h0M1562 28h0M1563 835h0'

/** A night sky, behind whatever fills a window. The page's entry document holds the same one, before any script runs. */
export const SkyField = ({ orbit = 'flow', outerOrbit = orbit !== 'high' }: SkyFieldProps) => (
  <div className="sky-field" aria-hidden="true">
    {orbit === 'flow' && <div className={`sky-orbit-glow sky-${orbit}`} />}
    <Stars className="sky-stars" dots={stars} />
    <Stars className="sky-stars-b" dots={otherStars} />
    {orbit !== 'none' && (
      <svg viewBox="0 0 1400 440" className={`sky-orbit sky-${orbit}`}>
        <Ring className="sky-orbit-ring" />
        <circle r="5" className="sky-orbit-point" />
      </svg>
    )}
    {outerOrbit && (
      <div className="sky-orbit-outer">
        <svg viewBox="0 0 1400 440" className="sky-orbit-outer-ring">
          <Ring className="sky-orbit-ring" />
          <circle r="4" className="sky-orbit-point sky-orbit-outer-point" />
        </svg>
      </div>
    )}
  </div>
)
