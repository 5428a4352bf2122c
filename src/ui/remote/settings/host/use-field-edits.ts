import { useEffect, useEffectEvent } from 'react'
import type { FieldEdits } from './host-detail.tsx'

/** Reports the edits of a connection's fields as long as they are shown. */
export function useFieldEdits(onEdits: (edits: FieldEdits) => void, { dirty, save }: FieldEdits): void {
  const report = useEffectEvent(onEdits)
  const runSave = useEffectEvent(save)
  useEffect(() => report({ dirty, save: () => runSave() }), [dirty])
}
