let region: HTMLElement | undefined

/** Speaks a text to people who use a screen reader. */
export function announceText(text: string): void {
  region ??= createRegion()
  region.textContent = ''
  // The same text twice in a row is only heard as a change.
  setTimeout(() => region!.append(text))
}

/** Takes back what was said last, unless something else has been said since. */
export function clearAnnouncedText(text: string): void {
  if (region?.textContent === text) region.textContent = ''
}

function createRegion(): HTMLElement {
  const element = document.createElement('div')
  element.setAttribute('role', 'status')
  // The role says so, too. But open dialogs hide all else that doesn't have the attribute.
  element.setAttribute('aria-live', 'polite')
  element.dataset.slot = 'announcer'
  Object.assign(element.style, {
    position: 'fixed',
    width: '1px',
    height: '1px',
    overflow: 'clip',
    clipPath: 'inset(50%)',
  })
  document.body.append(element)
  return element
}
