import { useEffect, useEffectEvent, useState } from 'react'

/** For an editor that closes itself once it has saved: its edits count as gone first, or the way out would ask about them. */
export function useFinish(onClose: () => void): [isFinished: boolean, finish: () => void] {
  const [isFinished, setFinished] = useState(false)
  const close = useEffectEvent(onClose)
  useEffect(() => {
    if (isFinished) close()
  }, [isFinished])
  return [isFinished, () => setFinished(true)]
}
