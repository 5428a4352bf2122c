import { useEffect, useState } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { useReducedMotion } from '../primitives/use-reduced-motion.ts'
import styles from './speech-bubble.module.css'

interface MascotSpeechBubbleProps {
  line: string
  /** The side of the bubble on which the mascot is. */
  tail: 'left' | 'right'
  reducedMotion?: boolean | undefined
  className?: string | undefined
}

const letterMs = 28

/** Says one line, letter by letter. Its neighbours don't move meanwhile. For the eye alone: say the line elsewhere, too. */
export function MascotSpeechBubble({ line, tail, reducedMotion, className }: MascotSpeechBubbleProps) {
  const still = useReducedMotion(reducedMotion)
  const [said, setSaid] = useState(0)
  const isDone = still || said >= line.length
  useEffect(() => {
    if (isDone) return
    const timer = setInterval(() => setSaid((letters) => letters + 1), letterMs)
    return () => clearInterval(timer)
  }, [isDone])
  return (
    <span aria-hidden data-tail={tail} className={mergeClassNames(styles.speech, className)}>
      <SpeechLineGhost text={line} />
      <span className={styles.bubble}>{still ? line : line.slice(0, said)}</span>
    </span>
  )
}

/** Takes the room of the whole line. What is generated is neither selected nor read out. */
const SpeechLineGhost = ({ text }: { text: string }) => (
  <span className={mergeClassNames(styles.bubble, styles.ghost)} data-text={text} />
)
