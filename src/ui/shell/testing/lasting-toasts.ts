import { onTestFinished, vi } from 'vitest'
import { showToast, toast } from '#ui/components/toasts/toast.tsx'

/** Toasts stay until the test ends: on a busy machine one would be gone before it is clicked. */
export function keepToasts(): void {
  for (const variant of ['info', 'success', 'warning'] as const) {
    const shown: string[] = []
    const spy = vi.spyOn(toast, variant).mockImplementation((options) => {
      const id = showToast(variant, { ...options, duration: Infinity })
      shown.push(id)
      return id
    })
    onTestFinished(() => {
      spy.mockRestore()
      for (const id of shown) toast.dismiss(id)
    })
  }
}
