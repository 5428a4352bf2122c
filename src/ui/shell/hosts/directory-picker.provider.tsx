import { createContext, Suspense, use, useMemo, useState, type ReactNode } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows, type DirectoryPickerOptions } from '#ui/shell/frame/flows.ts'

/** A path, files to upload, or nothing when the person changed their mind. */
type PickerAnswer = string | readonly File[] | undefined

interface PickerOpener {
  open(options: DirectoryPickerOptions): Promise<PickerAnswer>
}

interface PickerRequest {
  id: number
  options: DirectoryPickerOptions
  resolve: (answer: PickerAnswer) => void
}

const OpenerContext = createContext<PickerOpener | null>(null)
let lastId = 0

export function useDirectoryPickerOpener(): PickerOpener {
  const opener = use(OpenerContext)
  if (!opener) throw new Error('useDirectoryPicker called without a <DirectoryPickerHost /> in the tree')
  return opener
}

/** Shows Orvane's own folder picker for whoever opens it. */
function DirectoryPickerHost({ children }: { children: ReactNode }) {
  const { 'directory-picker': Picker } = useFlows()
  const [pending] = useState(() => createPageValue<PickerRequest | null>(null))
  const request = usePageValue(pending)
  const opener = useMemo<PickerOpener>(
    () => ({
      async open(options) {
        pending.read()?.resolve(undefined)
        return Picker && new Promise((resolve) => pending.set({ id: ++lastId, options, resolve }))
      },
    }),
    [pending, Picker],
  )
  const answer = (value?: PickerAnswer) => {
    request?.resolve(value)
    if (pending.read() === request) pending.set(null)
  }
  return (
    <OpenerContext value={opener}>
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
    </OpenerContext>
  )
}

export default { order: 50, Component: DirectoryPickerHost } satisfies ProviderSlot
