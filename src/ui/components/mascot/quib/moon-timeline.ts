const orbitAnimation = 'orv-moon-x'
const whole = 2 * Math.PI

/** Where the moon is on its ring, by the animations that move it. */
export function createMoonTimeline(root: Element) {
  const groups = [...root.querySelectorAll('.orv-moon-front, .orv-moon-back')]
  const animations = () => groups.flatMap((group) => group.getAnimations({ subtree: true }))

  /** Milliseconds. Nothing while the moon stands still. */
  function clock(): { time: number; lap: number } | undefined {
    const orbit = animations().find(
      (animation): animation is CSSAnimation =>
        animation instanceof CSSAnimation && animation.animationName === orbitAnimation,
    )
    const duration = orbit?.effect?.getTiming().duration
    const time = orbit?.currentTime
    // One iteration is half an orbit.
    return typeof time === 'number' && typeof duration === 'number' && duration > 0
      ? { time, lap: 2 * duration }
      : undefined
  }
  function phase(): number | undefined {
    const now = clock()
    return now && (whole * (((now.time % now.lap) + now.lap) % now.lap)) / now.lap
  }
  return {
    groups,
    phase,
    /** Only ever forwards, and both copies together. */
    seek(target: number): void {
      const [now, from] = [clock(), phase()]
      if (!now || from === undefined) return
      const angle = (((target - from) % whole) + whole) % whole
      for (const animation of animations()) {
        if (typeof animation.currentTime === 'number') animation.currentTime += (angle * now.lap) / whole
      }
    },
  }
}
