const shownMs = 1500

/**
 * For whoever starts something without an agent: shows what `data-agent-missing` marks in the composer. Without any agent
 * that opens the choice of one; a known agent is installed only by the person's own click.
 */
export function leadToInstall(composer: HTMLElement | null): void {
  const notice = composer?.querySelector<HTMLElement>('[data-agent-missing]')
  const button = notice?.querySelector<HTMLElement>('button')
  if (!notice || !button) return
  notice.scrollIntoView({ block: 'nearest' })
  button.focus()
  if (button.hasAttribute('data-opens-choice')) return button.click()
  // Browsers draw no outline around a focus that follows a click, so the button shows its own for a moment.
  button.animate(
    [{ outline: '3px solid oklch(var(--brand))', outlineOffset: '2px' }, { outline: '3px solid transparent' }],
    shownMs,
  )
}
