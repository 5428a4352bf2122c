/*
 * Gives its children an opener through context and draws the picker for the one pending request.
 * `open` stores the options with the promise's resolve function; a pick, an upload or a cancel
 * resolves it and takes the picker away.
 */
import { Suspense, useMemo, useState, type ReactNode } from 'react'
import {
  PickerOpenerContext,
  type DirectoryPickerOptions,
  type PickerAnswer,
  type PickerOpener,
} from '#ui/components/directory-picker/picker-opener.ts'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'

interface PickerRequest {
  id: number
  options: DirectoryPickerOptions
  resolve: (answer: PickerAnswer) => void
}

let lastId = 0

/** Shows Orvane's own folder picker for whoever opens it. */
function DirectoryPickerHost({ children }: { children: ReactNode }) {
  const { 'directory-picker': Picker } = useFlows()
  const [pending] = useState(() => createPageValue<PickerRequest | null>(null))
  const request = usePageValue(pending)
  const opener = useMemo<PickerOpener>(
    () => ({
      async open(options) {
        // There is room for one request only. The earlier one is settled with undefined, as a
        // cancel does, or its caller would wait for ever.
        pending.read()?.resolve(undefined)
        // Without a picker among the flows the answer is undefined. Each new id remounts the
        // picker.
        return Picker && new Promise((resolve) => pending.set({ id: ++lastId, options, resolve }))
      },
    }),
    [pending, Picker],
  )
  const answer = (value?: PickerAnswer) => {
    request?.resolve(value)
    // A newer request may have taken the place of the one answered here, and must stay.
    if (pending.read() === request) pending.set(null)
  }
  return (
    <PickerOpenerContext value={opener}>
      {children}
      <Suspense>
        {Picker && request && (
          <Picker
            key={request.id}
            options={request.options}
            onPick={answer}
            onUpload={answer}
            onCancel={() => answer()}
          />
        )}
      </Suspense>
    </PickerOpenerContext>
  )
}

export default { order: 50, Component: DirectoryPickerHost } satisfies ProviderSlot
