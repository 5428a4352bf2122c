let isJustOnboarded = false

export const markJustOnboarded = (): void => void (isJustOnboarded = true)

/** True once after `markJustOnboarded`. */
export function takeJustOnboarded(): boolean {
  const was = isJustOnboarded
  isJustOnboarded = false
  return was
}

/** What a replay of the guided onboarding may show: our own dialogs and toasts, and nothing that a person typed. */
export function createOnboardingReplayIntegration() {
  const unmask = ['[data-replay-unmask]', '[role="dialog"]', '[role="alertdialog"]', '[data-sonner-toast]']
  return {
    maskAllText: true,
    maskAllInputs: true,
    blockAllMedia: true,
    unmask,
    mask: ['input', 'textarea', 'select', '[contenteditable]:not([contenteditable="false"])', '.xterm'],
    unblock: unmask.map((selector) => `${selector} svg`),
  }
}
