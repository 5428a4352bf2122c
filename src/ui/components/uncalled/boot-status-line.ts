/*
 * Shows one status text at a time in a container. A changed text is appended at once, while the
 * old line stays in the container until its animations are over.
 */
import './boot-status-line.css'

interface CurrentLine {
  line: HTMLElement
  text: string
}

const currentLines = new WeakMap<Element, CurrentLine>()

/** Lets a new line rise in while the one before it leaves. A band of light sweeps over it in reading direction, or back. */
export function setBootStatusLine(container: Element, text: string, heading: 'ltr' | 'rtl' = 'ltr'): void {
  const current = currentLines.get(container)
  // The same text again starts no animation, even with another `heading`.
  if (current?.text === text) return
  if (current) void leave(current.line)

  const sweep = createPart(
    'boot-line__sweep',
    createPart('boot-line__sweep-band', createPart('boot-line__sweep-text', text)),
  )
  sweep.setAttribute('aria-hidden', 'true')
  sweep.dataset.heading = heading
  const line = createPart('boot-line', text, sweep)
  line.classList.add('boot-line--enter')
  container.append(line)
  currentLines.set(container, { line, text })
}

async function leave(line: HTMLElement): Promise<void> {
  line.classList.remove('boot-line--enter')
  line.classList.add('boot-line--leave')
  // A cancelled animation rejects its `finished` promise; `allSettled` lets the line be removed
  // even then. Without animations it goes almost at once.
  await Promise.allSettled(line.getAnimations().map((animation) => animation.finished))
  line.remove()
}

function createPart(className: string, ...content: (string | Element)[]): HTMLElement {
  const part = document.createElement('div')
  part.className = className
  part.append(...content)
  return part
}
