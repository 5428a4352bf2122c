/*
 * Copies a text and raises a flag for a while once that has worked. A single timer lowers the
 * flag, and a reset lowers it at once.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { copyTextToClipboard, hasClipboard } from './clipboard.ts'

export interface CopiedFlag {
  copied: boolean
  available: boolean
  /** Answers whether it worked. */
  copy: (text: string) => Promise<boolean>
  reset: () => void
}

/** `copied` is true for a while after each copy, in milliseconds. */
export function useCopiedFlag(delayMs = 2000): CopiedFlag {
  const [copied, setCopied] = useState(false)
  const [available] = useState(hasClipboard)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  const reset = useCallback(() => {
    clearTimeout(timer.current)
    setCopied(false)
  }, [])
  const copy = useCallback(
    async (text: string) => {
      if (!(await copyTextToClipboard(text))) return false
      // Otherwise a second copy 1.5 seconds after the first would lose its flag half a second
      // later, to the first one's timer.
      clearTimeout(timer.current)
      timer.current = setTimeout(() => setCopied(false), delayMs)
      setCopied(true)
      return true
    },
    [delayMs],
  )
  return { copied, available, copy, reset }
}
