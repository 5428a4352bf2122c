/*
 * Holds the window's current sign-in attempt and draws the lazily loaded prompt for it. Views
 * below get a function through context that opens an attempt, and closing sets the value back to
 * null and returns the focus.
 */
import { Suspense, useMemo, useState, type ReactNode } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import type { ProviderSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { useFocusReturn } from '#ui/shell/hooks/use-focus-return.ts'
import { OpenAttemptContext, type OpenAttemptDialog, type SignInAttempt } from '#ui/work/agents/attempt-dialog.ts'

const AgentSignInPrompt = trackLazyResidency(() => import('./agent-sign-in-prompt.tsx'), 'AgentSignInPrompt')

/**
 * Each attempt gets a new id, used as the prompt's key, so no state of an earlier attempt carries
 * over.
 */
let lastId = 0

/** Provides one sign-in dialog for the whole window, so that two views never open two. */
function AttemptDialogHost({ children }: { children: ReactNode }) {
  const [open] = useState(() => createPageValue<(SignInAttempt & { id: number }) | null>(null))
  const attempt = usePageValue(open)
  const focusReturn = useFocusReturn(attempt === null)
  const openAttempt = useMemo<OpenAttemptDialog>(
    () => (next, opener) => {
      // While an attempt is open, another one is dropped, not queued.
      if (open.read()) return
      focusReturn.remember(opener instanceof HTMLElement ? opener : null)
      open.set({ ...next, id: ++lastId })
    },
    [open, focusReturn],
  )
  const close = () => {
    // Must come before the value is cleared, while the dialog is still in the document and can be
    // found from the focused element.
    focusReturn.owe(document.activeElement?.closest<HTMLElement>('[role="dialog"]') ?? null, true)
    open.set(null)
  }
  return (
    <OpenAttemptContext value={openAttempt}>
      {children}
      <Suspense>{attempt && <AgentSignInPrompt key={attempt.id} {...attempt} onClose={close} />}</Suspense>
    </OpenAttemptContext>
  )
}

export default { order: 60, Component: AttemptDialogHost } satisfies ProviderSlot
