import { useEffect, useRef } from 'react'

/** What a program prints, scrolled to its last line. */
export function OutputBox({ text, className }: { text: string; className?: string }) {
  const box = useRef<HTMLPreElement>(null)
  useEffect(() => {
    // In braces, so that the effect answers nothing: newer browsers answer a promise, which React would call as
    // clean-up.
    box.current?.scrollTo({ top: box.current.scrollHeight })
  }, [text])
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls
    <pre ref={box} tabIndex={0} className={className}>
      {text}
    </pre>
  )
}
