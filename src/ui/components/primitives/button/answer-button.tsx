import { useEffect, useState } from 'react'
import { Button, type ButtonProps } from './button.tsx'

/**
 * Milliseconds in which fresh buttons take no press: whoever was about to click what stood there before would otherwise
 * answer a question that they haven't read.
 */
const unreadTime = 400

interface AnswerButtonProps extends ButtonProps {
  /** Another one says that the button now answers something else, or has moved. */
  place?: string
}

/** Answers a question that comes, goes and moves while the person has other things in hand. */
export function AnswerButton({ place = '', onClick, ...props }: AnswerButtonProps) {
  const [readPlace, setReadPlace] = useState<string>()
  const isUnread = place !== readPlace
  useEffect(() => {
    const timer = setTimeout(() => setReadPlace(place), unreadTime)
    return () => clearTimeout(timer)
  }, [place])
  return (
    <Button
      {...props}
      data-unread={isUnread || undefined}
      aria-disabled={isUnread || props['aria-disabled']}
      // The second click of a double click was meant for the first.
      onClick={(event) => event.detail <= 1 && onClick?.(event)}
    />
  )
}
